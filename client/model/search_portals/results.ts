/*
 * Finds what a search portal lists, and in the other direction which portals list a given tag.
 * Candidates come either from the instances of the tag around the portal or from the search
 * engine; both pass through the same filter and limit. The wider listing with descendants builds
 * on these results. Lookups of portals through the graph get number ids first and then turn them
 * into Zibs, reactively or after loading.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { EmbeddedSearchKind } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isBuiltInPowerupCode } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { askGraph, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { searchEngine } from "./needs.ts";
import { isInQueryLanguage } from "./queries.ts";

export interface SearchPortalResults {
  getSearchResults(query?: RichText): Promise<ZibObject[]>;
  runSearchPortalQuery(options?: { forceRun?: boolean }): Promise<void>;
  /** The results, each with what the portal shows below it and everything below that. */
  unfilteredZibVisibleInSearchPortalSlow(): Promise<ZibObject[]>;

  /** Called on a tag. */
  allSearchPortalsDisplayingThisTag(): Promise<ZibObject[]>;
  getReferenceSearchPortals(): ZibObject[];
  getReferenceSearchPortalsAsync(): Promise<ZibObject[]>;
  getTypeChildSearchPortals(): ZibObject[];
  /** Called on the portal of one group of results: the id of the search portal that shows it. */
  transientPortalSearchPortalParent(): string | undefined;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends SearchPortalResults {}
}

const { EMBEDDED_SEARCH_ID, REPRESENTS_POWERUP, TEMPLATE_SOURCE_ID } = ZibFieldKeys;
const { SearchPortal, TagTemplate } = BuiltInPowerupCode;
const { DontIncludeNestedDescendants } = PowerupSlotCodes.SearchPortal;

defineZibMethods<SearchPortalResults>(
  {},
  {
    async getSearchResults(query) {
      const kind = this[EMBEDDED_SEARCH_ID];
      // A portal of instances ignores the given query, since its tag alone decides what belongs to
      // it.
      const candidates =
        kind === EmbeddedSearchKind.TYPE_CHILD ? await instancesFor(this) : await searchFor(this, query);
      // A portal does not list itself. One that searches for its parent's text also leaves out
      // that parent, which would match its own words.
      const isResult = (zib: ZibObject) =>
        zib._id !== this._id &&
        !(kind === EmbeddedSearchKind.TEXT_REFERENCE && zib._id === this.parent) &&
        searchEngine().mayBeShown(zib, this);
      // Filtering comes before the cut, so that hidden Zibs take up no places. With a limit of
      // 1000 and 1200 candidates, 300 of them hidden, 900 remain; cutting first could leave only
      // 700.
      return candidates.filter(isResult).slice(0, this.getMaxSearchPortalResults());
    },
    runSearchPortalQuery(options = {}) {
      return searchEngine().run(this, options);
    },
    async unfilteredZibVisibleInSearchPortalSlow() {
      const shown = await Promise.all(
        (await this.getSearchResults()).map(async (result) => {
          // Only the first level depends on the portal. Below those children everything is taken,
          // shown or not. Duplicates are kept: a result that also lies below another result comes
          // twice.
          const children = await result.portalContext(this._id).visibleChildrenZibAsync();
          const below = await Promise.all(
            children.map(async (child) => [child, ...(await child.allDescendantsAsync())]),
          );
          return [result, ...below.flat()];
        }),
      );
      return shown.flat();
    },

    async allSearchPortalsDisplayingThisTag() {
      const lists = await Promise.all([
        this.referenceZibsAsync(),
        this.powerupSlotReferenceZibsAsync(),
        this.typeChildrenZibAsync(),
      ]);
      // A portal can both refer to the tag and be tagged with it, and the Set keeps it once.
      // Portals made from a template are left out, as are embedded searches other than TYPE_CHILD.
      const portals = [...new Set(lists.flat())].filter((zib) => {
        const kind = zib[EMBEDDED_SEARCH_ID];
        return zib.isPortal() && !zib[TEMPLATE_SOURCE_ID] && (!kind || kind === EmbeddedSearchKind.TYPE_CHILD);
      });
      // A filter cannot wait for promises, so the ancestors are looked up first, in the order of
      // the portals. The index then pairs each portal with its answer, and those inside a tag
      // template drop out.
      const templates = await Promise.all(
        portals.map((portal) => portal.firstAncestorMatchingPredicateAsync((zib) => zib.hasPowerup(TagTemplate))),
      );
      return portals.filter((_, i) => !templates[i]);
    },
    getReferenceSearchPortals() {
      const numberIds = askGraph(this, [], (graph, id) => graph.getReferenceSearchPortals(id));
      return getZibCollection(this.owner).findManyFromNumberIdsAsyncReactive(numberIds);
    },
    async getReferenceSearchPortalsAsync() {
      // The references must be loaded before the graph is asked. The reactive variant above does
      // not wait for them.
      await this.ensureLoadReferencesAsync();
      const numberIds = askGraph(this, [], (graph, id) => graph.getReferenceSearchPortals(id));
      return getZibCollection(this.owner).findManyFromNumberIdsAsync(numberIds);
    },
    getTypeChildSearchPortals() {
      const numberIds = askGraph(this, [], (graph, id) => graph.getTypeChildSearchPortals(id));
      return getZibCollection(this.owner).findManyFromNumberIdsAsyncReactive(numberIds);
    },
    transientPortalSearchPortalParent() {
      // Only the first entry counts; an empty list gives undefined.
      return this[LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE][0];
    },
  },
);

/** What is tagged with the Zib around the portal, or has the powerup that it stands for. */
async function instancesFor(portal: ZibObject): Promise<ZibObject[]> {
  const tag = await portal.parentZibAsync();
  if (!tag) return [];
  const powerupCode = tag[REPRESENTS_POWERUP];
  const onlyDirect = portal.getPowerupPropertyBoolean(SearchPortal, DontIncludeNestedDescendants);
  // A built-in powerup goes first, so the setting for nested descendants has no effect there. For
  // other tags it decides: if b is tagged with kind, and kind with this tag, b is found only while
  // the setting is off.
  const instances: ZibObject[] = isBuiltInPowerupCode(powerupCode)
    ? await (await tag.getTinyGraphAsync()).getZibTaggedWithPowerupAsync(powerupCode)
    : onlyDirect
      ? await tag.typeChildrenZibAsync()
      : await tag.allTypeDescendantsZibAsync();
  return instances.filter((zib) => !zib.isPortal());
}

async function searchFor(portal: ZibObject, given: RichText | undefined): Promise<ZibObject[]> {
  // The query of an embedded search names its parent, and that of an automatic one a property.
  await Promise.all([portal.parentZibAsync(), portal.zibsBeingReferencedInPowerupSlotsAsync()]);
  // This call reads from memory without waiting. If the parent were not there yet, an embedded
  // search would fall back on its stored query or its text.
  const { query, typeParents } = portal.getSearchPortalQuery(given);
  if (isInQueryLanguage(query)) return searchEngine().findMatches(query, portal);
  const hasOnlyReferences = query.every(
    (item) => RichTextStore.isRichTextZibReferenceItem(item) || !RichTextStore.textOfItem(item)?.trim(),
  );
  // Everything would match.
  if (RichTextStore.empty(query) && typeParents.length === 0) return [];
  // Text made of references and blanks alone may bring ten times as many candidates. An empty
  // query with tags counts as such too, because `every` is true for an empty list.
  // getSearchResults still cuts the outcome down to the portal's limit.
  return searchEngine().search(query, {
    portal,
    numResults: hasOnlyReferences ? 10_000 : 1000,
    tagIds: typeParents,
  });
}
