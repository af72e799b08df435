import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { type LazyCacheField, LazyCacheFields } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import type { NodeLoadStatus, RemoveLinkOptions } from "../documents/linker.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { isWorker } from "../locks/storage_mode.ts";
import { isRunningWindowReceivers, waitUntilDoneRunningWindowReceivers } from "../locks/window_receivers.ts";
import { getNumOngoingWriteGuarantees, waitUntilFinishedAllWriteGuarantees } from "../locks/write_guarantee.ts";
import { readCard } from "./card_document.ts";
import { noCard } from "./core/card_table.ts";
import { Graph } from "./core/graph.ts";
import type { LinkChange } from "./core/link_table.ts";
import { NodeStatus } from "./core/node_ids.ts";
import { LinkType } from "./graph_codes.ts";
import { zibChanges } from "./needs.ts";
import { nothingStored, storedIds } from "./numbers/id_lookup.ts";
import { TinyGraphIdMap } from "./numbers/id_map.ts";
import { QueryCache } from "./query_cache.ts";
import { getZibOutgoingLinkedIds, zibAttributes, zibLinks } from "./zib_document.ts";

/** After the removal of very many notes the page gets its turn in between. */
const HOLE_CHECKS_AT_ONCE = 1000;
const statusNames: readonly NodeLoadStatus[] = ["Hole", "Missing", "Present"];

/** Whose readers to wake on a Zib that gained or lost a link of a type. Other link types wake nobody. */
const lazyCacheFieldForLinkType: Readonly<Record<number, LazyCacheField | undefined>> = {
  [LinkType.PARENT]: LazyCacheFields.CHILDREN_LAZY_CACHE,
  [LinkType.TAG]: LazyCacheFields.TYPE_CHILDREN_LAZY_CACHE,
  [LinkType.KEY_REFERENCE]: LazyCacheFields.KEY_REFERENCES_LAZY_CACHE,
  [LinkType.VALUE_REFERENCE]: LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE,
  [LinkType.VALUE_TEXT_LINK]: LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE,
  [LinkType.SOURCE]: LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE,
  [LinkType.PORTAL_ITEM]: LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE,
};

/**
 * The part of `TinyGraph` that keeps the graph in line with the documents. Everything here happens at once: whatever the
 * documents name must be in the id maps before, which is the business of `NumberIdMapper`, the only one to call the writes.
 */
export class GraphUpdates {
  graph = new Graph();
  readonly hasLoaded: WaitableFlag;
  readonly zibIdToNumberIdMapper: TinyGraphIdMap;
  readonly cardIdToNumberIdMapper: TinyGraphIdMap;

  /** Who reads which Zibs have a powerup, by its code. */
  protected readonly powerupReaders = new KeyedDependencies<string>();
  private readonly answers = new QueryCache(() => this.graph.version);
  private mutationVersion = 0;
  private storedMutationVersion = 0;
  private readonly needsFlushEvent = new EventHub<void>("tinyGraphNeedsFlush");
  private readonly removedIdsToCheckToTurnIntoHoleAfterWriteGuarantee = new Set<number>();
  private isHoleCheckScheduled = false;

  constructor(
    readonly knowledgeBaseId: KnowledgeBaseId,
    /** Whether a local store backs the knowledge base. */
    readonly useSQL: boolean,
  ) {
    this.hasLoaded = new WaitableFlag(`hasLoaded-tinygraph-${knowledgeBaseId}`);
    const lookup = (collection: string) => (useSQL ? storedIds(knowledgeBaseId, collection) : nothingStored);
    this.zibIdToNumberIdMapper = new TinyGraphIdMap(
      "quanta",
      () => this.graph.zibs,
      (id, numberId, status) => this.setZibNodeIdLoadStatus(id, numberId, statusNames[status]!),
      lookup("quanta"),
    );
    this.cardIdToNumberIdMapper = new TinyGraphIdMap(
      "cards",
      () => this.graph.cards.ids,
      (id, numberId, status) => this.setCardNodeIdLoadStatus(id, numberId, statusNames[status]!),
      lookup("cards"),
    );
  }

  waitUntilLoaded(): Promise<void> {
    return this.hasLoaded.waitUntilTrue();
  }

  ensureCapacityUpToZibNumberId(numberId: number): void {
    this.graph.reserveZib(numberId);
  }

  ensureCapacityUpToCardNumberId(numberId: number): void {
    this.graph.reserveCard(numberId);
  }

  getZibNodeIdLoadStatus(numberId: number): NodeLoadStatus {
    return statusNames[this.graph.zibs.status[numberId] ?? NodeStatus.HOLE]!;
  }

  getCardNodeIdLoadStatus(numberId: number): NodeLoadStatus {
    return statusNames[this.graph.cards.ids.status[numberId] ?? NodeStatus.HOLE]!;
  }

  setZibNodeIdLoadStatus(zibId: string, numberId: number, status: NodeLoadStatus): void {
    const before = this.getZibNodeIdLoadStatus(numberId);
    if (before === status) return;
    recordMissing(this.zibIdToNumberIdMapper, zibId, numberId, before, status);
    this.graph.setZibStatus(numberId, statusNames.indexOf(status) as NodeStatus);
    this.markNeedsFlush();
  }

  setCardNodeIdLoadStatus(cardId: string, numberId: number, status: NodeLoadStatus): void {
    const before = this.getCardNodeIdLoadStatus(numberId);
    if (before === status) return;
    recordMissing(this.cardIdToNumberIdMapper, cardId, numberId, before, status);
    this.graph.setCardStatus(numberId, statusNames.indexOf(status) as NodeStatus);
    this.markNeedsFlush();
  }

  getZibOutgoingLinkedIdsToStoreInMemoryCacheFromDocOrDiff(documentOrChanges: Record<string, unknown>): string[] {
    return getZibOutgoingLinkedIds(documentOrChanges);
  }

  /** Whom the graph already links from that node. */
  getZibExistingLinkedIdsToStoreInMemoryCache(numberId: number): number[] {
    const linked = new Set<number>();
    this.graph.links.forEachOut(numberId, (target) => linked.add(target));
    const parent = this.graph.forest.parent[numberId];
    if (parent) linked.add(parent);
    return [...linked];
  }

  getCardExistingLinkedIdsToStoreInMemoryCache(numberId: number): number[] {
    const zib = this.graph.cards.zib[numberId];
    return zib ? [zib] : [];
  }

  /** Answers the number of the Zib. */
  upsertZib(document: StoredDocument): number {
    const numberId = this.numberIdOf(this.zibIdToNumberIdMapper, document, "upsertZib");
    this.setZibNodeIdLoadStatus(document._id, numberId, "Present");
    const { forest } = this.graph;
    const parentBefore = forest.parent[numberId]!;
    const orderKeyBefore = forest.orderKey[numberId];
    const powerupsBefore = this.graph.kind(numberId).powerups;
    this.graph.setZibAttributes(numberId, zibAttributes(document));
    this.wakePowerupReaders(powerupsBefore, this.graph.kind(numberId).powerups);
    const lists = zibLinks(document);
    for (const type of this.graph.linkTypesOf(numberId))
      if (!lists.some((list) => list.type === type))
        this.updateNodeLinkTypeToMatchList(document._id, numberId, [], type);
    for (const { type, targets, data, orderKeys } of lists) {
      const numbers = data ?? orderKeys?.map((key) => this.graph.texts.numberOf(key));
      if (numbers) this.updateNodeLinkTypeToMatchListWithData(document._id, numberId, targets, numbers, type);
      else this.updateNodeLinkTypeToMatchList(document._id, numberId, targets, type);
    }
    const hasNewPlace = orderKeyBefore !== forest.orderKey[numberId] && parentBefore === forest.parent[numberId];
    if (hasNewPlace) this.wake([parentBefore], LazyCacheFields.CHILDREN_LAZY_CACHE);
    this.markNeedsFlush();
    return numberId;
  }

  updateZib(document: StoredDocument): void {
    const numberId = this.numberIdOf(this.zibIdToNumberIdMapper, document, "updateZib");
    if (this.graph.zibs.isUsed(numberId)) this.upsertZib(document);
  }

  /** The number stays with the id while anybody still names the Zib. */
  removeZib(zibId: string, numberId: number, options?: RemoveLinkOptions): void {
    // A removal by another window may be the first that this thread hears of the Zib.
    this.zibIdToNumberIdMapper.storeIdInMemoryCache(zibId, numberId, "removeZib");
    this.wakePowerupReaders(this.graph.kind(numberId).powerups, []);
    for (const { type, lost } of this.graph.clearZib(numberId))
      this.followLinkChange(type, { gained: [], lost }, options);
    this.setZibNodeIdLoadStatus(zibId, numberId, "Missing");
    this.addRemovedIdsToCheckToTurnIntoHoleAfterWriteGuarantee([numberId], options);
    this.markNeedsFlush();
  }

  /**
   * For a Zib whose document carries another number than the one under which this thread knew it: two windows may name one
   * id for the first time at once. Its own links come again with the document.
   */
  renumberZib(zibId: string, from: number, to: number): void {
    this.ensureCapacityUpToZibNumberId(to);
    this.setZibNodeIdLoadStatus(zibId, to, "Missing");
    this.graph.clearZib(from);
    this.graph.redirect(from, to);
    this.graph.setZibStatus(from, NodeStatus.HOLE);
    this.zibIdToNumberIdMapper.storeIdInMemoryCache(zibId, to, "renumberZib");
  }

  upsertCard(document: StoredDocument): number {
    const numberId = this.numberIdOf(this.cardIdToNumberIdMapper, document, "upsertCard");
    this.setCardNodeIdLoadStatus(document._id, numberId, "Present");
    const { zibId, node } = readCard(document);
    const zib = zibId ? this.zibIdToNumberIdMapper.getNumberIdFromCacheOrThrow(zibId, "updateCard") : 0;
    const zibBefore = this.graph.setCard(numberId, { ...node, zib });
    if (zibBefore !== zib) this.addRemovedIdsToCheckToTurnIntoHoleAfterWriteGuarantee([zibBefore]);
    this.markNeedsFlush();
    return numberId;
  }

  updateCard(document: StoredDocument): void {
    const numberId = this.numberIdOf(this.cardIdToNumberIdMapper, document, "updateCard");
    if (this.graph.cards.ids.isUsed(numberId)) this.upsertCard(document);
  }

  /** Nobody links to a card: its number is free at once. */
  removeCard(cardId: string, numberId: number, options?: RemoveLinkOptions): void {
    if (!this.graph.cards.ids.isPresent(numberId)) return;
    this.cardIdToNumberIdMapper.storeIdInMemoryCache(cardId, numberId, "removeCard");
    const zib = this.graph.setCard(numberId, noCard);
    this.cardIdToNumberIdMapper.onRemoveTurnNodeIntoHole(numberId, options);
    this.addRemovedIdsToCheckToTurnIntoHoleAfterWriteGuarantee([zib], options);
    this.markNeedsFlush();
  }

  renumberCard(cardId: string, from: number, to: number): void {
    this.ensureCapacityUpToCardNumberId(to);
    this.setCardNodeIdLoadStatus(cardId, to, "Missing");
    this.graph.setCard(from, noCard);
    this.graph.setCardStatus(from, NodeStatus.HOLE);
    this.cardIdToNumberIdMapper.storeIdInMemoryCache(cardId, to, "renumberCard");
  }

  /** Makes the list hold exactly these targets, and wakes those who read it from the targets that came or went. */
  updateNodeLinkTypeToMatchList(
    debugSourceZibId: string,
    sourceNumberId: number,
    targetZibIds: readonly string[],
    linkType: number,
  ): void {
    const targets = this.numberIdsOfTargets(debugSourceZibId, targetZibIds, linkType);
    this.followLinkChange(linkType, this.graph.setLinks(sourceNumberId, linkType, targets));
  }

  /** The same with a number for each target. */
  updateNodeLinkTypeToMatchListWithData(
    debugSourceZibId: string,
    sourceNumberId: number,
    targetZibIds: readonly string[],
    data: readonly number[],
    linkType: number,
  ): void {
    const targets = this.numberIdsOfTargets(debugSourceZibId, targetZibIds, linkType);
    this.followLinkChange(linkType, this.graph.setLinks(sourceNumberId, linkType, targets, data));
  }

  /**
   * Zibs that lost a link give their numbers away if nobody is left who names them. That is seen only when no write is
   * open and nothing comes in from other windows: it may link again what it has just unlinked, and has made sure of the
   * numbers that it will need.
   */
  addRemovedIdsToCheckToTurnIntoHoleAfterWriteGuarantee(
    numberIds: readonly number[],
    options?: RemoveLinkOptions,
  ): void {
    if (options?.inInitialTinyGraphLoad) {
      this.turnUnusedIntoHoles(numberIds, options);
      return;
    }
    const candidates = numberIds.filter((id) => id !== 0 && !this.graph.zibs.isPresent(id));
    for (const id of candidates) this.removedIdsToCheckToTurnIntoHoleAfterWriteGuarantee.add(id);
    if (candidates.length > 0 && !this.isHoleCheckScheduled) void this.checkForHolesAfterWrites();
  }

  /** Wakes who reads a list of the Zib that its own document does not hold. */
  triggerChangedIdReactive(numberId: number, key: string): void {
    const zibId = this.zibIdToNumberIdMapper.getStringIdFromCache(numberId);
    const store = this.zibIdToNumberIdMapper.collection?.ReactiveStore;
    if (zibId === undefined || !store) return;
    store.externalTriggerDepForDoc(zibId, "triggerChangedIdReactive");
    store.externalTriggerDepForDocByKey(zibId, key);
    zibChanges().emitZibChanged(zibId);
  }

  markNeedsFlush(): void {
    this.mutationVersion++;
    this.needsFlushEvent.dispatchEvent();
  }

  /** Whether some change is in no stored snapshot yet. */
  needToFlush(): boolean {
    return this.mutationVersion > this.storedMutationVersion;
  }

  /** Answers a function that ends it. */
  onNeedsFlush(listener: () => void): () => void {
    return this.needsFlushEvent.addListener(listener);
  }

  protected get currentMutationVersion(): number {
    return this.mutationVersion;
  }

  protected noteStored(mutationVersion: number): void {
    this.storedMutationVersion = Math.max(this.storedMutationVersion, mutationVersion);
  }

  /** Keeps an answer until the graph changes. The key names the question with everything that the answer depends on. */
  protected cacheValueUntilModify<T>(key: string, compute: () => T): T {
    return this.answers.get(key, compute);
  }

  private numberIdOf(map: TinyGraphIdMap, document: StoredDocument, reason: string): number {
    return document[X_NUMBER_ID] || map.getNumberIdFromCacheOrThrow(document._id, reason);
  }

  private numberIdsOfTargets(debugSourceZibId: string, targets: readonly string[], linkType: number): number[] {
    for (const target of targets) {
      if (typeof target !== "string") throw new Error(`Invalid target ${target} from ${debugSourceZibId} ${linkType}`);
    }
    return this.zibIdToNumberIdMapper.getNumberIdsFromCacheOrThrow(targets, "updateNodeLinkTypeToMatchList");
  }

  private followLinkChange(linkType: number, { gained, lost }: LinkChange, options?: RemoveLinkOptions): void {
    if (lost.length > 0) this.addRemovedIdsToCheckToTurnIntoHoleAfterWriteGuarantee(lost, options);
    const field = lazyCacheFieldForLinkType[linkType];
    if (field) this.wake([...gained, ...lost], field);
  }

  private wakePowerupReaders(before: readonly string[], after: readonly string[]): void {
    for (const code of before) if (!after.includes(code)) this.powerupReaders.changed(code);
    for (const code of after) if (!before.includes(code)) this.powerupReaders.changed(code);
  }

  private wake(numberIds: readonly number[], field: LazyCacheField): void {
    if (isWorker || !this.hasLoaded.triggered) return;
    for (const numberId of numberIds) this.triggerChangedIdReactive(numberId, field);
  }

  private async checkForHolesAfterWrites(): Promise<void> {
    this.isHoleCheckScheduled = true;
    const removed = this.removedIdsToCheckToTurnIntoHoleAfterWriteGuarantee;
    while (removed.size > 0) {
      await waitUntilFinishedAllWriteGuarantees("checkForHoles");
      await waitUntilDoneRunningWindowReceivers();
      if (getNumOngoingWriteGuarantees() > 0 || isRunningWindowReceivers()) continue;
      const slice: number[] = [];
      for (const numberId of removed) {
        removed.delete(numberId);
        if (slice.push(numberId) === HOLE_CHECKS_AT_ONCE) break;
      }
      this.turnUnusedIntoHoles(slice);
      if (removed.size > 0) await waitOneTick();
    }
    this.isHoleCheckScheduled = false;
  }

  private turnUnusedIntoHoles(numberIds: readonly number[], options?: RemoveLinkOptions): void {
    for (const numberId of new Set(numberIds))
      if (this.graph.canTurnZibIntoHole(numberId))
        this.zibIdToNumberIdMapper.onRemoveTurnNodeIntoHole(numberId, options);
  }
}

function recordMissing(
  map: TinyGraphIdMap,
  id: string,
  numberId: number,
  before: NodeLoadStatus,
  after: NodeLoadStatus,
): void {
  if (before === "Missing") map.missingIdStore.remove(id);
  else if (after === "Missing") map.missingIdStore.add(id, numberId);
}
