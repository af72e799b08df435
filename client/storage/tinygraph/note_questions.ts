import { generateKeyBetween } from "fractional-indexing";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import type { KindTest } from "./core/zib_kinds.ts";
import { LinkType } from "./graph_codes.ts";
import { GraphUpdates } from "./graph_updates.ts";
import { type GraphViewData, graphViewData } from "./queries/graph_view.ts";
import { hasPowerup, isDocument, isExplicitFolder, isPortal } from "./queries/kind_tests.ts";
import {
  allNotes,
  documentSidebar,
  documentsAndTopLevel,
  documentsEditedBetween,
  lastEdits,
  type NoteRecord,
  noteRecord,
  orphans,
  type SidebarEntry,
  topLevelDocuments,
} from "./queries/listed_documents.ts";
import { PortalContext } from "./queries/portal_context.ts";
import { searchPortalsListing, slotsOfTag, tagsOfUser, templateInstances, templatesOfTag } from "./queries/tags.ts";
import {
  countDescendants,
  countOutlineChildren,
  descendantsInOrder,
  hasOutlineChildren,
  inDocumentOrder,
  isInPrivateProperty,
  isPowerupProperty,
} from "./queries/tree.ts";
import { contextsShowing, documentsIn, zoomInformation } from "./queries/visibility.ts";
import { toMinutes } from "./zib_document.ts";

export interface SidebarChild {
  zibId: string;
  children: SidebarChild[];
  toggledOpen: boolean;
  zibType: number;
  parentDocumentId: string | undefined;
  sidebarSortIndex: string | undefined;
  isFolder: boolean;
  isExplicitFolder: boolean;
  isTableView: boolean;
  isFinished: boolean;
}

/**
 * The questions about notes that would be slow over the documents. Where nothing else is said, Zibs go in and come out by
 * number id, and only present ones are listed. Lists of string ids that are answered at once hold what this thread has
 * met so far; the `Async` form of the same question brings in the rest.
 */
export class NoteQuestions extends GraphUpdates {
  // The tree

  getNumChildren(zib: number): number {
    return this.graph.forest.unorderedChildren(zib).length;
  }

  orderedChildrenNumberIds(zib: number): readonly number[] {
    return this.graph.forest.orderedChildren(zib);
  }

  orderedChildren(zib: number): string[] {
    return this.knownIds(this.graph.forest.orderedChildren(zib));
  }

  childrenZibUnsortedNumberIds(zib: number): number[] {
    return this.graph.forest.unorderedChildren(zib);
  }

  getChildrenZibUnsortedIds(zib: number): string[] {
    return this.knownIds(this.graph.forest.unorderedChildren(zib));
  }

  getUnsortedChildrenAsync(zib: number): Promise<string[]> {
    return this.presentIds(this.graph.forest.unorderedChildren(zib), "getUnsortedChildrenAsync");
  }

  /** In order: the child and its order key, if it has one. A child that this thread has not met yet has an empty id. */
  getChildrenWithFractionalIndices(zib: number): { i: string; f: string | undefined }[] {
    const { forest } = this.graph;
    const children: { i: string; f: string | undefined }[] = [];
    // Asked at every new line, also among tens of thousands.
    for (const child of forest.orderedChildren(zib)) {
      children.push({ i: this.zibIdToNumberIdMapper.getStringIdFromCache(child) ?? "", f: forest.orderKeyOf(child) });
    }
    return children;
  }

  indexOfChild(parent: number, child: number): number {
    return this.graph.forest.orderedChildren(parent).indexOf(child);
  }

  /** 1 at the top level. */
  getDepth(zib: number): number {
    return this.graph.forest.path(zib).length;
  }

  numDescendants(zib: number): number {
    return countDescendants(this.graph, zib);
  }

  numNonPowerupPropertyChildren(zib: number): number {
    return countOutlineChildren(this.graph, zib);
  }

  numOfNonPowerupPropertyAndNonEmbeddedSearchChildren(zib: number): number {
    return countOutlineChildren(this.graph, zib, { embeddedSearches: true });
  }

  numOfNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren(zib: number): number {
    return countOutlineChildren(this.graph, zib, { embeddedSearches: true, hiddenNotes: true });
  }

  anyChildShownInEditor(zib: number): boolean {
    return hasOutlineChildren(this.graph, zib, { embeddedSearches: true, hiddenNotes: true, notesOutOfSight: true });
  }

  childrenPowerupPropertyNumberIds(zib: number): number[] {
    return this.graph.forest.unorderedChildren(zib).filter((child) => isPowerupProperty(this.graph, child));
  }

  anyChildrenThatArePowerupProperties(zib: number): boolean {
    return this.childrenPowerupPropertyNumberIds(zib).length > 0;
  }

  /** From the top ancestor down to the Zib itself. */
  async getAncestorZibIdsAsync(zibId: string): Promise<string[]> {
    const zib = await this.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
    return zib === undefined ? [] : this.presentIds(this.graph.forest.path(zib), "getAncestorZibIdsAsync");
  }

  /** Without a document, those of all. */
  async getZibIdsInDocumentOrder(zibIds: string[], documentId?: string): Promise<string[]> {
    const ids = documentId ? [...zibIds, documentId] : zibIds;
    const zibs = await this.zibIdToNumberIdMapper.getPresentNumberIdsAsync(ids);
    const document = documentId ? zibs.pop() : undefined;
    if (documentId && !document) return [];
    const present = zibs.filter((zib) => zib !== undefined);
    return this.presentIds(inDocumentOrder(this.graph, present, document), "getZibIdsInDocumentOrder");
  }

  // Links

  /** Who is linked by a type of `LinkType`, forward or reverse, as far as this thread has met them. */
  getLinksOfTypeMustBeInPresentCache(zib: number, linkType: number): string[] {
    return this.knownIds(this.graph.linkedZibs(zib, linkType));
  }

  getBackKeyReferenceIds(zib: number): string[] {
    return this.getLinksOfTypeMustBeInPresentCache(zib, LinkType.BACK_KEY_REFERENCE);
  }

  getBackValueReferenceIds(zib: number): string[] {
    return this.getLinksOfTypeMustBeInPresentCache(zib, LinkType.BACK_VALUE_REFERENCE);
  }

  getBackKeyReferencesAsync(zib: number): Promise<string[]> {
    return this.linkedIdsAsync(zib, LinkType.BACK_KEY_REFERENCE);
  }

  getBackValueReferencesAsync(zib: number): Promise<string[]> {
    return this.linkedIdsAsync(zib, LinkType.BACK_VALUE_REFERENCE);
  }

  /** The portals that have the Zib as an item. */
  getPortalsWithThisAsync(zib: number): Promise<string[]> {
    return this.linkedIdsAsync(zib, LinkType.PORTALS_WITH_THIS);
  }

  /** The Zibs whose powerup slots name the Zib. */
  async getBackSlotReferencesAsync(zib: number): Promise<number[]> {
    return this.sources(zib, LinkType.SLOT_REFERENCE);
  }

  documentsThisIsASourceOf(zib: number): string[] {
    return this.knownIds(this.sources(zib, LinkType.SOURCE));
  }

  documentsThisIsASourceOfAsync(zib: number): Promise<string[]> {
    return this.presentIds(this.sources(zib, LinkType.SOURCE), "documentsThisIsASourceOfAsync");
  }

  _getAllRawLinksForZib(zib: number): { linkType: number; from: number; to: number; datum?: number }[] {
    const links: ReturnType<NoteQuestions["_getAllRawLinksForZib"]> = [];
    this.graph.links.forEachOut(zib, (to, linkType, datum) => links.push({ linkType, from: zib, to, datum }));
    this.graph.links.forEachIn(zib, (from, linkType) => links.push({ linkType, from, to: zib }));
    const parent = this.graph.forest.parent[zib];
    if (parent) links.push({ linkType: LinkType.PARENT, from: zib, to: parent });
    return links;
  }

  async findZibThisWasMergedInto(zibId: string): Promise<string | undefined> {
    const merged = await this.zibIdToNumberIdMapper.getPossiblyMissingNumberIdAsync__DANGEROUS__(zibId);
    const survivor = merged === undefined ? undefined : this.sources(merged, LinkType.MERGED)[0];
    if (survivor === undefined) return undefined;
    return this.zibIdToNumberIdMapper.getPresentStringIdAsync(survivor, "findZibThisWasMergedInto");
  }

  // Tags, properties and powerups

  tagChildrenNumberIds(tag: number): number[] {
    return this.graph.linkedZibs(tag, LinkType.TAGGED_WITH_THIS);
  }

  getTagChildIds(tag: number): string[] {
    return this.knownIds(this.tagChildrenNumberIds(tag));
  }

  getTagChildrenAsync(tag: number): Promise<string[]> {
    return this.linkedIdsAsync(tag, LinkType.TAGGED_WITH_THIS);
  }

  getNumTypeChildren(tag: number): number {
    return this.tagChildrenNumberIds(tag).length;
  }

  getTagNumberIds(): number[] {
    return tagsOfUser(this.graph);
  }

  /** Also the properties of properties. */
  computeSlotsOfTag(tag: number): number[] {
    return slotsOfTag(this.graph, tag, false);
  }

  computeSlotsOfTagOnlyFirstLevel(tag: number): number[] {
    return slotsOfTag(this.graph, tag, true);
  }

  getTemplatesForTag(tag: number): Promise<string[]> {
    return this.presentIds(templatesOfTag(this.graph, tag), "getTemplatesForTag");
  }

  getDescendantTemplateInstanceMap(instance: number): ReturnType<typeof templateInstances> {
    return templateInstances(this.graph, instance);
  }

  /** The number of a built-in powerup that some Zib has or had. */
  getBuiltinPowerupNumberForCode(code: string): number | undefined {
    return this.graph.kinds.powerupCodes.indexOf(code) + 1 || undefined;
  }

  async getZibIdsTaggedWithPowerupAsync(code: string): Promise<string[]> {
    return this.presentIds(this.zibsWithPowerup(code), "getZibIdsTaggedWithPowerupAsync");
  }

  /** The Zib objects. */
  async getZibTaggedWithPowerupAsync(code: string): Promise<any[]> {
    const collection = this.zibIdToNumberIdMapper.collection;
    return collection ? collection.findManyFromNumberIdsAsync(this.zibsWithPowerup(code)) : [];
  }

  /** Those in memory. The others are being read. */
  getZibTaggedWithPowerupAsyncReactive(code: string): any[] {
    this.powerupReaders.depend(code);
    const collection = this.zibIdToNumberIdMapper.collection;
    return collection ? collection.findManyFromNumberIdsAsyncReactive(this.zibsWithPowerup(code)) : [];
  }

  /** What this thread has met so far. Its reader is woken when a Zib gains or loses the powerup. */
  getZibIdsTaggedWithPowerupAsyncReactive(code: string): string[] {
    this.powerupReaders.depend(code);
    const zibs = this.zibsWithPowerup(code);
    const known = this.knownIds(zibs);
    if (known.length < zibs.length) {
      void this.presentIds(zibs, "getZibIdsTaggedWithPowerupAsyncReactive").then(() =>
        this.powerupReaders.changed(code),
      );
    }
    return known;
  }

  anyChildHasPowerup(zib: number, code: string): boolean {
    return this.graph.forest.someChild(zib, (child) => hasPowerup(this.graph.kind(child), code));
  }

  anyAncestorHasPowerup(zib: number, code: string): boolean {
    const ancestors = this.graph.forest.path(zib).slice(0, -1);
    return ancestors.some((ancestor) => hasPowerup(this.graph.kind(ancestor), code));
  }

  /** Its reader is woken when any Zib becomes private or open. */
  isInPrivateProperty(zib: number): boolean {
    this.powerupReaders.depend(BuiltInPowerupCode.SuperPrivate);
    return isInPrivateProperty(this.graph, zib);
  }

  /** Whether one of its sources, or anything above one, has the powerup. */
  anySourceIsBelowPowerup(zib: number, code: string): boolean {
    const sources = this.graph.linkedZibs(zib, LinkType.SOURCE);
    return sources.some((source) =>
      this.graph.forest.path(source).some((each) => hasPowerup(this.graph.kind(each), code)),
    );
  }

  // Documents and portals

  getDescendantDocumentNumberIds(zib: number): number[] {
    return descendantsInOrder(this.graph, zib).filter((each) => isDocument(this.graph.kind(each)));
  }

  getDescendantPortalNumberIds(zib: number): number[] {
    return descendantsInOrder(this.graph, zib).filter((each) => isPortal(this.graph.kind(each)));
  }

  /** The portals and ancestors in whose outline the Zib is shown. */
  allPortalsAndDocumentsVisibleInIds(zib: number): Promise<string[]> {
    return this.presentIds(contextsShowing(this.graph, zib), "allPortalsAndDocumentsVisibleInIds");
  }

  getDocumentsInAsync(zib: number, excludeAncestors = false): Promise<string[]> {
    return this.presentIds(documentsIn(this.graph, zib, excludeAncestors), "getDocumentsInAsync");
  }

  getDocumentZoomInformation(zib: number): Promise<{ documentId: string; portalId: string } | undefined> {
    return this.cacheValueUntilModify(`getDocumentZoomInformation-${zib}`, async () => {
      if (!this.graph.zibs.isPresent(zib)) return undefined;
      const { document, portal } = zoomInformation(this.graph, zib);
      const [documentId, portalId] = await this.zibIdToNumberIdMapper.getPresentStringIdsAsync(
        [document, portal],
        "getDocumentZoomInformation",
      );
      return documentId && portalId ? { documentId, portalId } : undefined;
    });
  }

  /** What the outline of the Zib draws, and the Zibs among them whose children were looked at. */
  fetchZibForBuildTreeOfZibsNumberIds(zib: number): { nodesInView: number[]; nodesWithChildrenLoaded: number[] } {
    const nodesWithChildrenLoaded: number[] = [];
    const inView = new PortalContext(this.graph, zib).inView((opened) => nodesWithChildrenLoaded.push(opened));
    return { nodesInView: [zib, ...inView], nodesWithChildrenLoaded };
  }

  /** The same lines one by one, for who needs the first of them only. The graph must not change meanwhile. */
  *linesOfTree(zib: number): Generator<number> {
    yield zib;
    yield* new PortalContext(this.graph, zib).linesInView();
  }

  /** A portal holds the ids of its items: one with thousands takes long to read, though it is a single line. */
  countPortalItems(zib: number): number {
    return this.graph.linkedZibs(zib, LinkType.PORTAL_ITEM).length;
  }

  /** The search portals that list the Zib for one of its tags. */
  getTypeChildSearchPortals(zib: number): number[] {
    return searchPortalsListing(this.graph, zib, [LinkType.TAG]);
  }

  /** The search portals that list the Zib for something it refers to. */
  getReferenceSearchPortals(zib: number): number[] {
    const types = [LinkType.KEY_REFERENCE, LinkType.VALUE_REFERENCE, LinkType.VALUE_TEXT_LINK];
    return searchPortalsListing(this.graph, zib, types);
  }

  async getDocumentSidebarData(): Promise<{
    sections: { sectionKey: string; children: SidebarChild[]; mainDocumentsLength: number; documentsLength: number }[];
    documentIds: string[];
  }> {
    const sections = documentSidebar(this.graph);
    const everyEntry = (entries: SidebarEntry[]): SidebarEntry[] =>
      entries.flatMap((entry) => [entry, ...everyEntry(entry.children)]);
    const documents = everyEntry(sections.flatMap((section) => section.children));
    const numberIds = [
      ...new Set(documents.flatMap((entry) => [entry.zib_number_id, entry.parent_document_number_id])),
    ];
    const ids = await this.zibIdToNumberIdMapper.getPresentStringIdsAsync(numberIds, "getDocumentSidebarData");
    const idByNumber = new Map(numberIds.map((numberId, index) => [numberId, ids[index]]));
    const toChildren = (entries: SidebarEntry[]): SidebarChild[] =>
      entries.flatMap((entry) => {
        const zibId = idByNumber.get(entry.zib_number_id);
        if (zibId === undefined) return [];
        return {
          zibId,
          children: toChildren(entry.children),
          toggledOpen: entry.toggled_open,
          zibType: entry.zib_type,
          parentDocumentId: idByNumber.get(entry.parent_document_number_id),
          sidebarSortIndex: entry.sidebar_sort_index,
          isFolder: entry.is_folder,
          isExplicitFolder: entry.is_explicit_folder,
          isTableView: entry.is_table_view,
          isFinished: entry.is_finished,
        };
      });
    return {
      sections: sections.map((section) => ({
        sectionKey: section.section_key,
        children: toChildren(section.children),
        mainDocumentsLength: section.main_documents_length,
        documentsLength: section.documents_length,
      })),
      documentIds: [...new Set(documents.flatMap((entry) => idByNumber.get(entry.zib_number_id) ?? []))],
    };
  }

  /** The order key that puts a document before all others at the top level. */
  async getSidebarFractionalIndexForNewTopLevelDocument(zibId?: string): Promise<string> {
    const itself = zibId && (await this.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId));
    const first = topLevelDocuments(this.graph).find((document) => document !== itself);
    const firstKey = first === undefined ? undefined : this.graph.forest.orderKeyOf(first);
    return generateKeyBetween(null, firstKey ?? null);
  }

  async get_documents_edited_in_date_range(startISODate: string, endISODate: string): Promise<string[]> {
    const minutes = [startISODate, endISODate].map((text, index) => {
      const time = Date.parse(text);
      const name = index === 0 ? "startISODate" : "endISODate";
      if (Number.isNaN(time)) throw new Error(`Invalid ${name} for get_documents_edited_in_date_range: ${text}`);
      return toMinutes(time);
    });
    const documents = documentsEditedBetween(this.graph, Math.min(...minutes), Math.max(...minutes));
    return this.presentIds(documents, "get_documents_edited_in_date_range");
  }

  /** A summary of every note, or of those given. */
  getNoteRecords(numberIds?: number[]): NoteRecord[] {
    const edited = lastEdits(this.graph);
    const notes = numberIds?.filter((zib) => this.graph.zibs.isPresent(zib)) ?? allNotes(this.graph);
    return notes.map((zib) => noteRecord(this.graph, zib, edited));
  }

  getDocumentAndTopLevelNumberIds(): number[] {
    return documentsAndTopLevel(this.graph);
  }

  getSemesterFolderData(request: { activeExamSourceIds: number[]; recentFolderCreatedAfter: Date }) {
    const created = allNotes(this.graph)
      .map((zib) => this.graph.createdMinutes[zib]!)
      .filter((minutes) => minutes > 0);
    const earliest = created.reduce((first, minutes) => Math.min(first, minutes), Number.POSITIVE_INFINITY);
    const since = toMinutes(request.recentFolderCreatedAfter.getTime());
    return {
      earliestZibCreatedAt: created.length > 0 ? new Date(earliest * 60_000) : undefined,
      recentFolderIds: this.graph
        .zibsOfKind(isExplicitFolder)
        .filter((folder) => this.graph.createdMinutes[folder]! >= since),
      activeExamFolderIds: [...new Set(request.activeExamSourceIds.flatMap((zib) => this.graph.forest.path(zib)))],
    };
  }

  checkOrphansAsync(): Promise<string[]> {
    return this.presentIds(orphans(this.graph), "checkOrphansAsync");
  }

  fetch_graph_viewer_data(): GraphViewData {
    return this.cacheValueUntilModify("fetch_graph_viewer_data", () => graphViewData(this.graph));
  }

  protected knownIds(numberIds: readonly number[]): string[] {
    return this.zibIdToNumberIdMapper.getOnlyPresentStringIdsFromCache(numberIds);
  }

  protected async presentIds(numberIds: readonly number[], reason: string): Promise<string[]> {
    const ids = await this.zibIdToNumberIdMapper.getPresentStringIdsAsync(numberIds, reason);
    return ids.filter((id) => id !== undefined);
  }

  private linkedIdsAsync(zib: number, linkType: number): Promise<string[]> {
    return this.presentIds(this.graph.linkedZibs(zib, linkType), `links of type ${linkType}`);
  }

  private sources(target: number, linkType: number): number[] {
    return this.graph.links.sourcesOf(target, [linkType]).filter((zib) => this.graph.zibs.isPresent(zib));
  }

  /** A built-in one. */
  zibsWithPowerup(code: string): number[] {
    return this.graph.zibsOfKind(powerupTests.get(code));
  }
}

/** One test for each code, since the graph keeps the answers of a test by its identity. */
const powerupTests = new LazyKeyedMap<string, KindTest>((code) => (kind) => hasPowerup(kind, code));
