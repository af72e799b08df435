import { toasts } from "#client/model/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { JobCategory } from "#client/storage/jobs/job_categories.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { prepSearchCache } from "../search_cache.ts";
import { type Interests, interestsOf } from "./affected_notes.ts";
import { shownFor } from "./listed_notes.ts";
import { OF_A_RUN, removeMade } from "./made_notes.ts";
import { areRowsHeld, isWaitingForEdit, portalRowsChanged } from "./portal_rows.ts";
import { isGrouped, notesOf, PortalSearch } from "./portal_search.ts";
import { changesForRows } from "./row_changes.ts";
import { rowsOfSimpleTable } from "./simple_tables.ts";
import { type KnownSortValues, sortTableRowsBySlots } from "./table_sorting.ts";

const { EMBEDDED_SEARCH_ID, PORTAL_DIRECTLY_INCLUDED_ZIB, SEARCH_PORTAL_ORDER, TABLE_SORT } = ZibFieldKeys;
const { SearchPortal } = BuiltInPowerupCode;
const { Filter } = PowerupSlotCodes.SearchPortal;

/** Two portals that answer each other would go on for ever. */
const MOST_RUNS = 10;
const IN_MS = 10_000;
const SLOW_MS = 5000;
const SOON_MS = 50;

export const reportFailure = (error: unknown) => failures().report(error, "search portal");

/**
 * Keeps the rows of one search portal right. A whole run asks the indexes; after an edit only the notes are tested that it may
 * have changed. Everything happens in turn, and what changes meanwhile has the next one.
 */
export class LivePortal {
  /** As of the last run. */
  interests: Interests | undefined;
  private search?: PortalSearch;
  private matches = new Set<number>();
  private readonly changed = new Set<number>();
  private readonly sortValues: KnownSortValues = new Map();
  private needsRun = false;
  private hasNewOrder = false;
  private isReceiving = false;
  private working?: Promise<void>;
  private readonly soon = new NamedTimer("runSearchPortal", () => this.runUnasked(), SOON_MS);
  private readonly startedAt: number[] = [];
  private hasAskedForIndex = false;
  private isIndexing = false;
  /** What was looked for when all rows were last found. At first, those that stand there are believed to be all. */
  private foundWhole?: string;
  /** By id, of rows whose notes are removed. Nothing of it is stored. */
  private readonly formerPlaces = new Map<string, string>();

  constructor(private known: ZibObject) {}

  /** One that was removed and comes back is another object: the former one keeps the rows that it had. */
  get portal(): ZibObject {
    this.known = this.known.refind({ reactive: false }) ?? this.known;
    return this.known;
  }

  /** Asks for everything anew. */
  run(): Promise<void> {
    this.soon.cancel();
    this.needsRun = true;
    return this.work();
  }

  /** The same because something has changed. Whoever has changed it often calls `run` too. */
  runSoon(): void {
    this.soon.startIfNotRunning();
  }

  private runUnasked(): void {
    if (!this.isInLoop()) this.run().catch(reportFailure);
  }

  /** These notes may have come to match, or no longer do. */
  recheck(zibs: Iterable<number>): Promise<void> {
    for (const zib of zibs) this.changed.add(zib);
    return this.changed.size > 0 && !isWaitingForEdit(this.portal) ? this.work() : Promise.resolve();
  }

  /** After rows were held. */
  rewrite(): Promise<void> {
    this.hasNewOrder = true;
    return this.work();
  }

  private work(): Promise<void> {
    this.working ??= this.workOff();
    return this.working;
  }

  private async workOff(): Promise<void> {
    try {
      while (this.needsRun || this.changed.size > 0 || this.hasNewOrder) {
        if (this.needsRun || !this.search) await this.runWhole();
        else if (!(await this.testChanged(this.search))) continue;
        this.hasNewOrder = false;
        if (this.search) await this.showMatches(this.search);
      }
    } finally {
      // In the same step as the last look: whoever comes now begins anew.
      this.working = undefined;
    }
  }

  private async runWhole(): Promise<void> {
    this.needsRun = false;
    this.changed.clear();
    const startedAt = performance.now();
    await runJob(JobCategory.READING, "runSearchPortalQuery", { errorHandling: "propagate" }, async () => {
      // Fails on a query that can't be read: the portal keeps its rows.
      this.search = await PortalSearch.of(this.portal);
      const { query, isOrdered } = this.search;
      const interests = query && interestsOf(query);
      // Rows are also sorted by what their cells refer to.
      this.interests = interests && { ...interests, readsNames: interests.readsNames || isOrdered };
      this.sortValues.clear();
      // Before the search: the index may become whole during it.
      const isWhole = this.interests?.readsNames === false || this.hasWholeIndex();
      const { search, portal } = this;
      if (isWhole || this.foundWhole === undefined) this.foundWhole = search.asked;
      // Rows of last time stand there already.
      const isBlank = portal.directlyIncludedZibIds().length === 0 && search.isLimited;
      const showFirst = (found: readonly number[]) => {
        this.matches = new Set(found);
        return this.showMatches(search);
      };
      this.matches = new Set(await search.find(isBlank ? showFirst : undefined));
    });
    if (performance.now() - startedAt < SLOW_MS) return;
    const warning = "A search portal took a long time to run. Reach out to support if this keeps happening.";
    console.warn(translate(warning, undefined, "1337f9b7"), this.portal._id, JSON.stringify(this.search?.query));
  }

  /** After a large import, texts can't be found at once. It runs again when they can. */
  private hasWholeIndex(): boolean {
    const { owner } = this.portal;
    const isWhole = TabSyncedSession.loadedSearchCache(owner).getNonReactive();
    const hasAsked = this.hasAskedForIndex;
    this.hasAskedForIndex = !isWhole;
    // Also where the answer to the question was lost.
    this.isIndexing &&= !isWhole;
    if (isWhole || hasAsked) return isWhole;
    this.isIndexing = true;
    prepSearchCache(owner)
      .then(() => {
        this.isIndexing = false;
        return this.run();
      })
      .catch(reportFailure);
    return false;
  }

  private isInLoop(): boolean {
    const now = performance.now();
    this.startedAt.push(now);
    if (this.startedAt.length <= MOST_RUNS) return false;
    if (now - this.startedAt.shift()! > IN_MS) return false;
    toasts().warning(translate("A search portal is stuck in a loop. If this keeps happening, please contact support."));
    return true;
  }

  /** Answers whether the rows may have to change. */
  private async testChanged(search: PortalSearch): Promise<boolean> {
    const changed = [...this.changed];
    this.changed.clear();
    if (changed.length === 0) return true;
    const matching = new Set(await search.findAmong(changed));
    for (const row of search.isOrdered ? await notesOf(this.portal.owner, changed) : []) {
      for (const valueByRow of this.sortValues.values()) valueByRow.delete(row);
    }
    const hadMost = this.matches.size >= this.portal.getMaxSearchPortalResults() && search.isLimited;
    let isOther = false;
    for (const zib of changed) {
      if (matching.has(zib) === this.matches.has(zib)) continue;
      isOther = true;
      if (matching.has(zib)) this.matches.add(zib);
      else this.matches.delete(zib);
    }
    // Others may have waited for a place.
    if (isOther && hadMost) this.runSoon();
    // A row may have got another place.
    return isOther || (search.isOrdered && matching.size > 0);
  }

  private async showMatches({ index, isOrdered }: PortalSearch): Promise<void> {
    const { portal } = this;
    // Thousands of rows come and go in many steps, and each look goes through all of them.
    if (!portal.refind({ reactive: false }) || this.waitsForUndo()) return;
    const shown = [...new Set(Array.from(this.matches, (zib) => shownFor(index, zib)))];
    const sort = portal[TABLE_SORT] ?? [];
    if (isGrouped(portal[SEARCH_PORTAL_ORDER]) && !portal.isTableView()) {
      const { showGroups } = await import("./portal_groups.ts");
      await showGroups(portal, await notesOf(portal.owner, shown));
    } else if (isOrdered) {
      const rows = await notesOf(portal.owner, shown);
      await sortTableRowsBySlots(rows, sort, portal.owner, this.sortValues);
      await this.write(rows.slice(0, portal.getMaxSearchPortalResults()).map(({ _id }) => _id));
    } else {
      const ids = await index.zibIdToNumberIdMapper.getPresentStringIdsAsync(shown, "searchPortal");
      await this.write(ids.filter((id) => id !== undefined));
    }
    const isEmpty = shown.length === 0 && !this.findsTextsLater && !this.isToRunAnew;
    if (isEmpty && isRemovedWhenEmpty(portal)) await removeMade(portal);
    portalRowsChanged.dispatchEvent({ owner: portal.owner, portalId: portal._id });
  }

  private async write(found: readonly string[]): Promise<void> {
    const { portal } = this;
    // Of a table that is being taken back, the rows go first: it would make another one by itself.
    if (this.waitsForUndo()) return;
    const rowIds = await rowsOfSimpleTable(portal, found);
    if (this.waitsForUndo()) return;
    const changes = () => {
      const keepsPlaces = !RichTextStore.empty(portal.getPowerupPropertyAsRichText(SearchPortal, Filter));
      return changesForRows(portal, rowIds, {
        isSorted: !!portal[TABLE_SORT]?.length,
        areHeld:
          this.mayMissRows() || this.isToRunAnew || areRowsHeld(portal) || (!keepsPlaces && this.findsTextsLater),
        keepsPlaces,
        formerPlaces: this.formerPlaces,
      });
    };
    if (Object.keys(changes()).length === 0) return;
    // An outline leaves out rows whose way up is not in memory.
    const added = rowIds.filter((id) => !portal.directlyIncludedZibsIncludes(id));
    const zibs = await getZibCollection(portal.owner).findManyAsync(added);
    await Promise.all(zibs.map((zib) => zib.getAncestorsAsync()));
    // The user may have dragged a row meanwhile.
    this.notePlaces(portal);
    await portal.update(changes(), OF_A_RUN);
    for (const id of rowIds) this.formerPlaces.delete(id);
  }

  /** What takes removed notes out of the list is no edit, so undo brings back the notes alone. */
  private notePlaces(portal: ZibObject): void {
    const collection = getZibCollection(portal.owner);
    for (const [id, { d, w }] of Object.entries(portal[PORTAL_DIRECTLY_INCLUDED_ZIB] ?? {})) {
      const place = w ?? d;
      if (typeof place === "string" && !collection.findOneRaw(id)) this.formerPlaces.set(id, place);
    }
  }

  /** It is written again behind an undo or redo. That is never waited for here: it may wait for whoever has asked for this run. */
  private waitsForUndo(): boolean {
    const settled = undoHistory.whenSettled();
    settled?.then(() => this.rewrite()).catch(reportFailure);
    return settled !== undefined;
  }

  /**
   * What it looks for has changed since this search: a portal that comes back by a redo gets its query behind its rows. Taken out
   * now, they would lose their places.
   */
  private get isToRunAnew(): boolean {
    return this.needsRun || this.soon.isRunning;
  }

  /** Rows that are missing only in the index would lose the places that the user gave them. Those of another query may go. */
  private get findsTextsLater(): boolean {
    return this.isIndexing && !!this.search?.readsTexts && this.search.asked === this.foundWhole;
  }

  /**
   * The portal may list rows of another window that are not here yet, or not tested. Taken out now, they would come back at the end
   * and lose their places in all windows. It is written again when they are.
   */
  private mayMissRows(): boolean {
    const received = getZibCollection(this.portal.owner).whenReceived();
    if (received && !this.isReceiving) {
      this.isReceiving = true;
      received
        .then(() => {
          this.isReceiving = false;
          return this.rewrite();
        })
        .catch(reportFailure);
    }
    const areUntested = this.changed.size > 0;
    if (areUntested) this.hasNewOrder = true;
    return received !== undefined || areUntested;
  }
}

function isRemovedWhenEmpty(portal: ZibObject): boolean {
  const kind = portal[EMBEDDED_SEARCH_ID];
  return !!kind && kind !== EmbeddedSearchKind.TEXT_REFERENCE && !portal.isTableView();
}
