import { PortalType } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { askGraph, dependOnFields, getZibCollection, numberIdOrWarn } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface DocumentAndPortal {
  document: ZibObject;
  /** The portal in which the document shows the Zib, or the document itself. */
  portal: ZibObject;
}

type Filter = (zib: ZibObject) => boolean;

/** A Zib is on screen in its own document, and wherever a portal includes it or something above it. */
export interface WhereShown {
  /** In whose outline the Zib is shown: ancestors from the top, then portals. No search portals. */
  allPortalsAndDocumentsVisibleIn(): ZibObject[];
  /** From the graph index. Search portals too. */
  allPortalsAndDocumentsVisibleInAsync(): Promise<ZibObject[]>;
  allPortalsAndAncestorDocumentsVisibleInIdsAsync(): Promise<string[]>;
  allPortalsAndDocumentsVisibleInAsyncWithoutSearchPortals(): Promise<ZibObject[]>;

  documentsAndPortalIn(visited?: Set<string>, filter?: Filter): DocumentAndPortal[];
  /** Only places where the Zib lives on, not those that a search found it for. */
  documentsAndPortalInZoom(visited?: Set<string>, filter?: Filter): DocumentAndPortal[];

  /** The documents that the Zib lies in. A portal stands for the document around it. */
  documentsIn(excludeAncestors?: boolean, seen?: Set<string>): ZibObject[];
  documentsInAsync(excludeAncestors?: boolean): Promise<ZibObject[]>;
  ancestorThatIsADocument(): ZibObject | null;
  /** All documents below the Zib, however deep. */
  getDescendantDocuments(): ZibObject[];
  /** Called on a portal: its items, each with what its open folders show. */
  directDescendantDocumentsForSidebar(): ZibObject[];
  /** Its items, each with all documents below it. */
  directDescendantDocumentsForSidebarAsync(): Promise<ZibObject[]>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends WhereShown {}
}

const { PORTAL_TYPE, TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL } = ZibFieldKeys;
const { DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE } = LazyCacheFields;

export const isSearchPortal: Filter = (zib) => zib.isPortal() && zib[PORTAL_TYPE] === PortalType.SEARCH_PORTAL;
/** A search portal, or the portal of one group of its results. */
export const showsSearchResults: Filter = (zib) =>
  isSearchPortal(zib) || !!zib[TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL];
/** It is found without the portals that show it. */
export const isPage: Filter = (zib) => zib.isPowerup() || zib.shouldZoomIntoDirectly() || zib.isLearningSourceFile();

/**
 * Before a portal shows a note that wasn't written in one. A note that stands in nothing and is no page would be taken for a line of
 * the portal, and go with it.
 */
export async function keepAsPage(zib: ZibObject | undefined): Promise<void> {
  if (zib && !zib.parent && !isPage(zib)) await zib.setIsDocument(true);
}

defineZibMethods<WhereShown>(
  {},
  {
    allPortalsAndDocumentsVisibleIn() {
      const path = this.getAncestorsAsyncReactive();
      const portalIds = path.flatMap((zib) => {
        dependOnFields(zib, DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE);
        return zib[DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE];
      });
      const portals = getZibCollection(this.owner).findManyAsyncReactive(portalIds);
      const contexts = new Map([...path, ...portals].map((zib) => [zib._id, zib]));
      return [...contexts.values()].filter(
        (context) => !isSearchPortal(context) && this.portalContext(context._id).filteredIsVisibleInPortal(),
      );
    },
    async allPortalsAndDocumentsVisibleInAsync() {
      const ids = await this.allPortalsAndAncestorDocumentsVisibleInIdsAsync();
      return getZibCollection(this.owner).findManyAsync(ids);
    },
    async allPortalsAndAncestorDocumentsVisibleInIdsAsync() {
      const numberId = numberIdOrWarn(this, "allPortalsVisibleInAsync");
      return numberId ? (await this.getTinyGraphAsync()).allPortalsAndDocumentsVisibleInIds(numberId) : [];
    },
    async allPortalsAndDocumentsVisibleInAsyncWithoutSearchPortals() {
      return (await this.allPortalsAndDocumentsVisibleInAsync()).filter((zib) => !isSearchPortal(zib));
    },

    documentsAndPortalIn(visited, filter) {
      return placesOf(this, (zib) => zib.isPortal() && filter?.(zib) !== false, visited);
    },
    documentsAndPortalInZoom(visited, filter) {
      const isPlace: Filter = (zib) => zib.isPortal() && !showsSearchResults(zib) && filter?.(zib) !== false;
      return placesOf(this, isPlace, visited);
    },

    documentsIn(excludeAncestors = false, seen = new Set()) {
      if (seen.has(this._id)) return [];
      seen.add(this._id);
      const documents = this.allPortalsAndDocumentsVisibleIn().flatMap((context) => {
        if (context.isTaggedAsDocument()) return context;
        if (!context.isPortal() || showsSearchResults(context)) return [];
        return context.ancestorThatIsADocument() ?? (context.parent ? context.getTopLevelAncestorZib() : []);
      });
      const distinct = [...new Set(documents)];
      return excludeAncestors ? distinct.filter((zib) => !this.isGrandChildOf(zib)) : distinct;
    },
    async documentsInAsync(excludeAncestors = false) {
      const numberId = numberIdOrWarn(this, "documentsInAsync");
      if (!numberId) return [];
      const ids = await (await this.getTinyGraphAsync()).getDocumentsInAsync(numberId, excludeAncestors);
      return getZibCollection(this.owner).findManyAsync(ids);
    },
    ancestorThatIsADocument() {
      return this.firstAncestorMatchingPredicate((zib) => zib.isTaggedAsDocument());
    },
    getDescendantDocuments() {
      const numberIds = askGraph(this, [], (graph, id) => graph.getDescendantDocumentNumberIds(id));
      return getZibCollection(this.owner).findManyFromNumberIdsAsyncReactive(numberIds);
    },
    directDescendantDocumentsForSidebar() {
      const listed = new Set<ZibObject>();
      const list = (zib: ZibObject) => {
        if (listed.has(zib)) return;
        listed.add(zib);
        const isOpen = zib[ZibFieldKeys.FOLDER_OPEN] && zib.isTaggedAsDocument() && !zib.isPortal();
        if (isOpen) zib.childrenZibUnsorted().forEach(list);
      };
      this.directlyIncludedZib().forEach(list);
      return [...listed];
    },
    async directDescendantDocumentsForSidebarAsync() {
      const items = await this.directlyIncludedZibAsync();
      const numberIds = items.flatMap((item) =>
        askGraph(item, [], (graph, id) => [id, ...graph.getDescendantDocumentNumberIds(id)]),
      );
      return getZibCollection(this.owner).findManyFromNumberIdsAsync([...new Set(numberIds)]);
    },
  },
);

/** A portal leads on to the documents that show the portal. */
function placesOf(zib: ZibObject, isPlace: Filter, visited = new Set<string>()): DocumentAndPortal[] {
  if (visited.has(zib._id)) return [];
  return zib.allPortalsAndDocumentsVisibleIn().flatMap((context) => {
    if (context.isTaggedAsDocument()) return { document: context, portal: context };
    if (!isPlace(context)) return [];
    visited.add(zib._id);
    return placesOf(context, isPlace, visited).map(({ document }) => ({ document, portal: context }));
  });
}
