import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { CardQuestions } from "./card_questions.ts";
import type { Graph } from "./core/graph.ts";
import { NodeStatus } from "./core/node_ids.ts";
import { SNAPSHOT_VERSION, writeSnapshot } from "./core/snapshot.ts";
import { ZibMark } from "./core/zib_kinds.ts";
import { LinkType } from "./graph_codes.ts";
import { cardReader, type IdSource } from "./needs.ts";
import type { TinyGraphIdMap } from "./numbers/id_map.ts";
import { NumberIdAllocator, nothingToRemember, storedReservationMark } from "./numbers/number_id_allocator.ts";
import type { ZibNumberIdMapper } from "./numbers/number_id_mapper.ts";
import { portalItems } from "./queries/portal_context.ts";

/** A stored state of the graph, and the change that it was made after. */
export interface GraphSnapshot {
  blob: Blob;
  mutationVersion: number;
}

/**
 * The graph index of one knowledge base, as one window or the heavy worker holds it: every Zib and card by number, who
 * stands where, who links to whom. Collections write to it through their `NumberIdMapper`; everybody else asks.
 * `GraphUpdates`, `NoteQuestions`, `DeckQuestions` and `CardQuestions` are the parts it consists of.
 */
export class TinyGraph extends CardQuestions implements IdSource {
  /** The key of its snapshots. Empty until loading has found or made it. */
  storageID = "";
  private lastFlushedTime = 0;
  private readonly allocators: Record<string, NumberIdAllocator>;
  private linkerOfZibs?: ZibNumberIdMapper;

  constructor(knowledgeBaseId: KnowledgeBaseId, useSQL: boolean) {
    super(knowledgeBaseId, useSQL);
    const mark = (collection: string) =>
      useSQL ? storedReservationMark(knowledgeBaseId, collection) : nothingToRemember;
    this.allocators = {
      quanta: new NumberIdAllocator(this.zibIdToNumberIdMapper, mark("quanta")),
      cards: new NumberIdAllocator(this.cardIdToNumberIdMapper, mark("cards")),
    };
  }

  /** Documents of all collections name Zibs, so that their linkers need the one of the Zibs. */
  get zibLinker(): ZibNumberIdMapper {
    if (!this.linkerOfZibs) throw new Error(`The Zib collection of ${this.knowledgeBaseId} has no linker yet`);
    return this.linkerOfZibs;
  }

  set zibLinker(linker: ZibNumberIdMapper) {
    this.linkerOfZibs = linker;
  }

  getZibOfCard(documentOrChanges: Record<string, unknown>): string[] {
    const zibId = cardReader().zibIdOfCard(documentOrChanges);
    return zibId ? [zibId] : [];
  }

  // Only in the thread that owns the local store, and for knowledge bases in memory

  nextBatch(_owner: KnowledgeBaseId, collection: string): Promise<number[]> {
    return this.allocators[collection]!.nextBatch();
  }

  async missingId(_owner: KnowledgeBaseId, collection: string, id: string): Promise<number> {
    const map = collection === "cards" ? this.cardIdToNumberIdMapper : this.zibIdToNumberIdMapper;
    return (await map.getPossiblyMissingNumberIds([id]))[0] ?? this.allocateMissing(map, id);
  }

  // Storing

  getLastFlushedTime(): number {
    return this.lastFlushedTime;
  }

  setLastFlushedTime(time: number): void {
    this.lastFlushedTime = time;
  }

  getVersion(): number {
    return SNAPSHOT_VERSION;
  }

  snapshot(): GraphSnapshot {
    const blob = new Blob(writeSnapshot(this.graph, this.lastFlushedTime), { type: "application/octet-stream" });
    return { blob, mutationVersion: this.currentMutationVersion };
  }

  /** That snapshot lies in the blob store now. */
  noteStoredSnapshot(snapshot: GraphSnapshot): void {
    this.noteStored(snapshot.mutationVersion);
  }

  /** Goes on from a stored state. Only before anything has been written. */
  restore(graph: Graph, flushTime: number): void {
    this.graph = graph;
    this.lastFlushedTime = flushTime;
  }

  /**
   * After loading: a missing Zib that nobody can name and nobody links to is left over from a state before the last
   * changes, which freed it.
   */
  freeForgottenIds(): void {
    const { zibs } = this.graph;
    for (let zib = 1; zib <= zibs.last; zib++) {
      const isForgotten =
        zibs.status[zib] === NodeStatus.MISSING &&
        this.zibIdToNumberIdMapper.getStringIdFromCache(zib) === undefined &&
        this.graph.canTurnZibIntoHole(zib);
      if (isForgotten) this.graph.setZibStatus(zib, NodeStatus.HOLE);
    }
  }

  /** Figures for the debug report. */
  debugCounters() {
    const { zibs, cards, links, texts, kinds } = this.graph;
    const statuses = (ids: typeof zibs) => ({
      Present: ids.count(NodeStatus.PRESENT),
      Missing: ids.count(NodeStatus.MISSING),
      Hole: ids.count(NodeStatus.HOLE),
    });
    return {
      next_zib_hole_to_fill_debug: zibs.nextFree(),
      get_last_zib_checked_for_hole_raw: zibs.checkedForHole,
      next_card_hole_to_fill_debug: cards.ids.nextFree(),
      get_last_card_checked_for_hole_raw: cards.ids.checkedForHole,
      num_links: links.count,
      num_zib_with_load_status: statuses(zibs),
      num_card_with_load_status: statuses(cards.ids),
      num_nodes_allocated: zibs.last,
      num_cards_allocated: cards.ids.last,
      num_fractional_indices: texts.count,
      num_registered_powerups: kinds.powerupCodes.length,
      memoryBytes: this.graph.byteLength(),
    };
  }

  /** Everything that the graph holds of a Zib, for people who look into trouble. */
  _debugOnlyFetchPresentInformationForZibNumbers(zib: number) {
    const { graph } = this;
    const { hiddenState, marks, type } = graph.kind(zib);
    return {
      childrenNumbers: graph.linkedZibs(zib, LinkType.CHILDREN),
      orderedChildrenNumbers: [...graph.forest.orderedChildren(zib)],
      sourceNumbers: graph.linkedZibs(zib, LinkType.SOURCE),
      parentNumbers: graph.linkedZibs(zib, LinkType.PARENT),
      portalDirectlyIncludedOrderedNumbers: portalItems(graph, zib),
      portalDirectlyIncludedNumbers: graph.linkedZibs(zib, LinkType.PORTAL_ITEM),
      backPortalDirectlyIncludedNumbers: graph.linkedZibs(zib, LinkType.PORTALS_WITH_THIS),
      tagParentNumbers: graph.linkedZibs(zib, LinkType.TAG),
      tagChildrenNumbers: graph.linkedZibs(zib, LinkType.TAGGED_WITH_THIS),
      IS_COLLAPSED: (marks & ZibMark.COLLAPSED) !== 0,
      IS_OR_WAS_NEED_TO_LEARN_CARD: (marks & ZibMark.NEED_TO_LEARN) !== 0,
      HIDDEN_EXPLICTLY_INCLUDED_STATE: hiddenState,
      TYPE: type,
    };
  }

  /** With string ids, as far as this thread has met them. */
  _debugOnlyFetchPresentInformationForZibFromCache(zib: number) {
    const numbers = this._debugOnlyFetchPresentInformationForZibNumbers(zib);
    return {
      ...numbers,
      portalViewType: this.graph.kind(zib).viewType,
      embeddedSearchId: this.graph.kind(zib).embeddedSearch,
      fractionalIndex: this.graph.forest.orderKeyOf(zib),
      sources: this.knownIds(numbers.sourceNumbers),
      CHILDREN_LAZY_CACHE: this.knownIds(numbers.orderedChildrenNumbers),
      unorderedChildren: this.knownIds(numbers.childrenNumbers),
      tagParents: this.knownIds(numbers.tagParentNumbers),
      TYPE_CHILDREN_LAZY_CACHE: this.knownIds(numbers.tagChildrenNumbers),
      portalDirectlyIncluded: this.knownIds(numbers.portalDirectlyIncludedOrderedNumbers),
      DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE: this.knownIds(numbers.backPortalDirectlyIncludedNumbers),
      PARENT: this.knownIds(numbers.parentNumbers),
    };
  }

  debugGetNumberZibStringIdsLoaded(): number {
    return this.zibIdToNumberIdMapper.size;
  }

  private async allocateMissing(map: TinyGraphIdMap, id: string): Promise<number> {
    const numberId = (await this.allocators[map.collectionName]!.nextBatch(1))[0]!;
    // Somebody else may have asked for the same id meanwhile.
    const known = map.getNumberIdFromCache(id);
    if (known !== undefined) return known;
    if (map === this.cardIdToNumberIdMapper) {
      this.ensureCapacityUpToCardNumberId(numberId);
      this.setCardNodeIdLoadStatus(id, numberId, "Missing");
    } else {
      this.ensureCapacityUpToZibNumberId(numberId);
      this.setZibNodeIdLoadStatus(id, numberId, "Missing");
    }
    map.storeNewId(id, numberId, "allocateMissing");
    return numberId;
  }
}
