import { today } from "#client/model/daily/daily_documents.ts";
import { isSearchPortalQueryWatched } from "#client/model/search_portals/watching.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { ZibFieldKeys as Z } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import type { DocumentChange } from "#client/storage/documents/memory/reactive_store.ts";
import { topLevelField } from "#client/storage/documents/nested_fields.ts";
import { waitForSearchToFlush } from "../search_cache.ts";
import { addAffected, isReadByQueries, joinInterests, MANY_NOTES, withRow } from "./affected_notes.ts";
import { LivePortal, reportFailure } from "./live_portal.ts";
import { portalRowsReleased } from "./portal_rows.ts";
import { takeNameOfTag } from "./simple_tables.ts";

/** What a search portal looks for and how it shows it stands in these fields of its own. */
const ownFields: ReadonlySet<string> = new Set([
  Z.KEY,
  Z.POWERUP_SLOTS,
  Z.TYPE_PARENT_DICT,
  Z.SEARCH_PORTAL_ORDER,
  Z.SEARCH_PORTAL_ORDER_SLOT_ID,
  Z.TABLE_SORT,
  Z.VIEW_TYPE,
]);
const portalFields: ReadonlySet<string> = new Set([
  Z.PORTAL_DIRECTLY_INCLUDED_ZIB,
  Z.PORTAL_EXPANDED_ZIB,
  Z.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
]);

const MINUTE_MS = 60_000;
/** Edits of other windows arrive a moment after they were made. */
const ON_THE_WAY_MS = MINUTE_MS;
/** Words are looked for in the whole index: not after each key. */
const WORDS_DELAY_MS = 1000;
/** During an import that takes minutes. Most of what was written is found before, and the rest behind it. */
const LONGEST_INDEXING_MS = 5000;
const IMPORT_MS = 2000;

/**
 * The search portals of one knowledge base that are on screen. Hears of every change of notes and cards, whoever made it, and
 * has those portals look at it that it may concern.
 */
export class LivePortals {
  private readonly portals = new Map<string, LivePortal>();
  /** By note: the changed fields, or nothing for all. */
  private readonly changes = new Map<string, Set<string> | undefined>();
  /** Where changed notes stood before. */
  private readonly formerPlaces = new Set<number>();
  private readonly changedCards = new Set<string>();
  /** Whose rows were written since the last news of other devices. */
  private readonly writtenPortals = new Set<string>();
  private isScheduled = false;
  private haveWordsChanged = false;
  private isSearchingForWords = false;
  private manyTimer?: ReturnType<typeof setTimeout>;
  private manyAt = 0;
  /** Filled while it listens. */
  private endings: (() => void)[] = [];
  private hearsOfCards = false;
  private listeningSince = 0;
  private day = "";

  constructor(private readonly knowledgeBaseId: string) {}

  async run(portal: ZibObject): Promise<void> {
    const live = this.portals.get(portal._id) ?? new LivePortal(portal);
    if (isSearchPortalQueryWatched(portal)) {
      this.portals.set(portal._id, live);
      if (this.endings.length === 0) this.listen();
    }
    await live.run();
    if (live.interests?.readsCards && this.endings.length > 0) this.listenToCards();
  }

  private listen(): void {
    const collection = getZibCollection(this.knowledgeBaseId);
    const { changes } = collection.ReactiveStore;
    this.listeningSince = currentTimeMs();
    this.day = this.presentDays();
    const timer = setInterval(() => this.onMinute(), MINUTE_MS);
    this.endings = [
      changes.addListener((change) => this.onChange(change)),
      portalRowsReleased.addListener(({ portalId }) => this.portals.get(portalId)?.rewrite().catch(reportFailure)),
      collection.addReceivedSyncUpdateListener(() => this.takeBackFormerRows()),
      () => clearInterval(timer),
    ];
  }

  /** Rows are found anew on each device and bear no time, so that what was sent before the last run may come back. */
  private takeBackFormerRows(): void {
    for (const id of this.writtenPortals) this.portals.get(id)?.rewrite().catch(reportFailure);
    this.writtenPortals.clear();
  }

  /** Each answer changes one. */
  private listenToCards(): void {
    if (this.hearsOfCards) return;
    this.hearsOfCards = true;
    const { changes } = getCardCollection(this.knowledgeBaseId).ReactiveStore;
    this.endings.push(changes.addListener(({ _id }) => this.onCardChange(_id)));
  }

  /** Comes before the graph has changed. */
  private onChange({ _id, paths, isRemoved, isSame }: DocumentChange): void {
    if (isSame) return;
    const fields = paths && new Set(paths.map(topLevelField));
    const portal = this.portals.get(_id);
    // The name of a table made in the editor is no query: it follows that of its tag.
    const isOwn = (field: string) => ownFields.has(field) && !(field === Z.KEY && portal?.portal[Z.SIMPLE_TABLE]);
    const isOther = fields ? [...fields].some(isOwn) : !isRemoved;
    if (portal && isOther) portal.runSoon();
    if (portal && (!fields || fields.has(Z.PORTAL_DIRECTLY_INCLUDED_ZIB))) this.writtenPortals.add(_id);
    if (
      fields
        ? ![...fields].some((field) => isReadByQueries(field) || portalFields.has(field))
        : !isRemoved && this.isOnlyRead(_id)
    ) {
      return;
    }
    const zib = this.numberOf(_id);
    if (zib) for (const each of withRow(this.index, zib)) this.formerPlaces.add(each);
    const known = this.changes.get(_id);
    this.changes.set(
      _id,
      fields && (known || !this.changes.has(_id)) ? new Set([...(known ?? []), ...fields]) : undefined,
    );
    this.schedule();
  }

  /** Stored notes are told of too when they come into memory. */
  private isOnlyRead(zibId: string): boolean {
    const writtenAt = getZibCollection(this.knowledgeBaseId).findOneRaw(zibId)?.[Y_LAST_LOCAL_TIME] ?? 0;
    return writtenAt < this.listeningSince - ON_THE_WAY_MS;
  }

  private onCardChange(cardId: string): void {
    this.changedCards.add(cardId);
    this.schedule();
  }

  private schedule(): void {
    if (this.isScheduled) return;
    this.isScheduled = true;
    queueMicrotask(() => {
      this.isScheduled = false;
      this.followChanges();
    });
  }

  private followChanges(): void {
    const portals = this.watched();
    const interests = joinInterests(portals.flatMap((portal) => portal.interests ?? []));
    const affected = new Set(this.formerPlaces);
    const portalIds = new Set<string>();
    let areMany = this.changes.size > MANY_NOTES;
    for (const [zibId, fields] of this.changes) {
      if (areMany) break;
      if (!fields || [...fields].some((field) => portalFields.has(field))) portalIds.add(zibId);
      const zib = this.numberOf(zibId);
      if (zib) areMany = !addAffected(affected, this.index, zib, fields, interests);
    }
    if (interests.readsCards) for (const card of this.changedCards) affected.add(this.noteOfCard(card));
    const hasTexts = this.changes.size > 0;
    this.followNames(portals);
    this.changes.clear();
    this.formerPlaces.clear();
    this.changedCards.clear();

    const hasNewPortals = interests.readsPortals && this.showOthers(portalIds);
    for (const portal of portals) {
      if (!portal.interests) continue;
      const isForAll = areMany || (hasNewPortals && portal.interests.readsPortals);
      if (!isForAll) portal.recheck(affected).catch(reportFailure);
      else if (!areMany) portal.runSoon();
    }
    if (areMany) this.runAllAfterMany();
    if (hasTexts && portals.some((portal) => !portal.interests)) void this.searchForWordsAgain();
  }

  /** Nothing has to run for that, and undo brings the former name back. */
  private followNames(portals: readonly LivePortal[]): void {
    const renamed = new Set([...this.changes].flatMap(([id, fields]) => (!fields || fields.has(Z.KEY) ? [id] : [])));
    if (renamed.size === 0) return;
    for (const { portal } of portals) {
      if (portal[Z.SIMPLE_TABLE] && renamed.has(portal.getTagForSearchPortal()?._id ?? ""))
        takeNameOfTag(portal).catch(reportFailure);
    }
  }

  /** An import goes on for a while. */
  private runAllAfterMany(): void {
    const isMore = currentTimeMs() - this.manyAt < IMPORT_MS;
    this.manyTimer ??= setTimeout(
      () => {
        this.manyTimer = undefined;
        this.manyAt = currentTimeMs();
        for (const portal of this.watched()) portal.run().catch(reportFailure);
      },
      isMore ? IMPORT_MS : 0,
    );
  }

  /** Whether one of them shows notes that live elsewhere, apart from the search portals. */
  private showOthers(zibIds: ReadonlySet<string>): boolean {
    const zibs = getZibCollection(this.knowledgeBaseId).findMany([...zibIds], { reactive: false });
    return zibs.some((zib) => zib.isPortal() && !this.portals.has(zib._id));
  }

  private async searchForWordsAgain(): Promise<void> {
    this.haveWordsChanged = true;
    if (this.isSearchingForWords) return;
    this.isSearchingForWords = true;
    while (this.haveWordsChanged) {
      await sleep(WORDS_DELAY_MS);
      this.haveWordsChanged = false;
      // The last edit may just have been made. Looked for now, it would be found as it was, and nobody would look again.
      const indexing = waitForSearchToFlush(this.knowledgeBaseId).catch(reportFailure);
      await orAfter(LONGEST_INDEXING_MS, indexing, () => void indexing.then(() => this.searchForWordsAgain()));
      for (const portal of this.watched()) if (!portal.interests) portal.runSoon();
    }
    this.isSearchingForWords = false;
  }

  private onMinute(): void {
    const day = this.presentDays();
    const isNewDay = day !== this.day;
    this.day = day;
    for (const portal of this.watched()) {
      const { readsCards, readsClock } = portal.interests ?? {};
      if (readsCards || (isNewDay && readsClock)) portal.runSoon();
    }
  }

  /** That of the calendar, by which moments go, and that whose page is today's. */
  private presentDays(): string {
    return [new Date(currentTimeMs()), today(this.knowledgeBaseId)].map(toDayText).join();
  }

  /** Whoever has left the screen is forgotten here. */
  private watched(): LivePortal[] {
    for (const [id, { portal }] of this.portals) if (!isSearchPortalQueryWatched(portal)) this.portals.delete(id);
    if (this.portals.size === 0) {
      for (const end of this.endings.splice(0)) end();
      this.hearsOfCards = false;
    }
    return [...this.portals.values()];
  }

  private get index() {
    return getTinyGraph(this.knowledgeBaseId);
  }

  private numberOf(zibId: string): number | undefined {
    return this.index.zibIdToNumberIdMapper.getNumberIdFromCache(zibId);
  }

  private noteOfCard(cardId: string): number {
    const card = this.index.cardIdToNumberIdMapper.getNumberIdFromCache(cardId);
    return (card && this.index.graph.cards.zib[card]) || 0;
  }
}
