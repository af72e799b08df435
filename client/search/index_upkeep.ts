import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { topLevelField } from "#client/storage/documents/nested_fields.ts";
import type { StoreClock } from "#client/storage/documents/store_clock.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { JobCategory } from "#client/storage/jobs/job_categories.ts";
import { localStore } from "#client/storage/jobs/needs.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { getKeyValueStoreValue } from "#client/storage/local_store/key_value_store.ts";
import { deletedTableOf } from "#client/storage/local_store/schema.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { runRepeatableTransaction } from "#client/storage/local_store/transaction.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import type { SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { IndexSeeder, type Pace } from "./index_seeder.ts";
import { IndexWriter } from "./index_writer.ts";
import { decayedRecencyCount } from "./ranking.ts";
import { getSearchEngine } from "./search_engine.ts";
import { emptyingOfIndex, NOTED_UP_TO, NUMBERED_BY, SEEDED, settingOfFlag } from "./search_tables.ts";

/**
 * The heavy worker's part of search. Every changed note first waits in the table `search_pending`, together with the time
 * up to which all changes have got there. So whatever a killed process leaves behind is found again at the next start.
 */

/** After an edit, how long the index waits for more. */
const NOTE_DELAY_MS = 200;
const RETRY_MS = 5000;
/** Searches wait while a batch is written, so that batches are small and leave room between them. */
const PACE: Pace = { size: 25, pauseMs: 10 };
/** With each batch that leaves more to do, as after an import, the next one is larger. */
const LARGEST_BATCH = 400;
/** While nothing can be found yet, being done soon counts more. */
const PACE_OF_SEED: Pace = { size: 2000, pauseMs: 0 };
/** While somebody types a query, few of the keys meet a batch. */
const PACE_BESIDE_SEARCHES: Pace = { size: 25, pauseMs: 150 };
const SEARCHES_GO_ON_MS = 1000;
/** When nothing was written for a while, the index is merged further, in steps that nobody notices. */
const IDLE_MS = 3000;
const MERGING_PAUSE_MS = 40;

/** What of a note shows in the index. */
const indexedFields: ReadonlySet<string> = new Set([
  ZibFieldKeys.KEY,
  ZibFieldKeys.VALUE,
  ZibFieldKeys.PARENT,
  ZibFieldKeys.TYPE,
  ZibFieldKeys.PORTAL_TYPE,
  ZibFieldKeys.TYPE_PARENT_DICT,
  ZibFieldKeys.ALIASES,
  ZibFieldKeys.SEARCH_ALIASES,
  ZibFieldKeys.APPLIED_POWERUPS,
  ZibFieldKeys.POWERUP_SLOTS,
  ZibFieldKeys.REPRESENTS_POWERUP,
  ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR,
]);

const upkeeps = new PromiseMap<KnowledgeBaseId, IndexUpkeep>();

/** Keeps the index of a knowledge base current from now on. Resolves when it is. */
export async function prepareSearchIndex(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).prepare();
}

/** Resolves when everything can be found that windows have handed over. */
export async function finishSearchIndex(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).noteAndFinish();
}

/** Builds the index anew from the stored notes. */
export async function reloadSearchCache(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  const upkeep = await upkeepOf(knowledgeBaseId);
  await upkeep.empty();
  await upkeep.prepare();
}

export async function emptySearchIndex(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).empty();
}

export async function makeWayForSearches(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  (await upkeepOf(knowledgeBaseId)).searchedAt = performance.now();
}

/** Somebody chose the note from a list of results: it comes earlier next time. */
export async function raiseSearchRecency(knowledgeBaseId: KnowledgeBaseId, zibId: string): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).raiseRecency(zibId);
}

function upkeepOf(knowledgeBaseId: KnowledgeBaseId): Promise<IndexUpkeep> {
  return upkeeps.getOrAsk(knowledgeBaseId, () => openUpkeep(knowledgeBaseId));
}

async function openUpkeep(knowledgeBaseId: KnowledgeBaseId): Promise<IndexUpkeep> {
  const { db } = await getSearchEngine(knowledgeBaseId);
  const upkeep = new IndexUpkeep(knowledgeBaseId, db, await getTinyGraphAsync(knowledgeBaseId));
  await upkeep.start();
  return upkeep;
}

class IndexUpkeep {
  searchedAt = Number.NEGATIVE_INFINITY;
  private readonly writer: IndexWriter;
  /** Every note has had its turn. */
  private isSeeded = false;
  private seeder?: IndexSeeder;
  /** No work is done until somebody asks for the index. */
  private isEmptied = true;
  private readonly changed = new Set<string>();
  private readonly noteTimer = new NamedTimer("noteChangesForSearch", () => this.wake(), NOTE_DELAY_MS);
  private working?: Promise<void>;
  private readonly mergeTimer = new NamedTimer("mergeSearchIndex", () => this.mergeWhileIdle(), IDLE_MS);

  constructor(
    private readonly knowledgeBaseId: KnowledgeBaseId,
    private readonly db: SqlClient,
    private readonly graph: TinyGraph,
  ) {
    this.writer = new IndexWriter(db, graph);
  }

  /** Listens first: what changes while the stored notes are looked through must not be missed. */
  async start(): Promise<void> {
    const stopListening = this.listen();
    try {
      await localStore().flushToDatabaseStore("search", [this.knowledgeBaseId]);
      await this.emptyIfRenumbered();
      this.isSeeded = (await getKeyValueStoreValue(this.knowledgeBaseId, SEEDED)) !== null;
      const upTo = await getKeyValueStoreValue(this.knowledgeBaseId, NOTED_UP_TO);
      if (upTo === null) await this.noteFromNow();
      else await this.noteSince(Number(upTo));
    } catch (error) {
      stopListening();
      throw error;
    }
    this.isEmptied = false;
    this.tellWhetherSeeded();
    this.wake();
  }

  /** Else each edit would take the row of another note, which has its number now. */
  private async emptyIfRenumbered(): Promise<void> {
    const { storageID } = this.graph;
    const numberedBy = await getKeyValueStoreValue(this.knowledgeBaseId, NUMBERED_BY);
    if (numberedBy === storageID) return;
    const emptying = numberedBy === null ? [] : emptyingOfIndex;
    await runRepeatableTransaction(this.db, [...emptying, settingOfFlag(NUMBERED_BY, storageID)]);
  }

  private listen(): () => void {
    const { ReactiveStore } = getZibCollection(this.knowledgeBaseId);
    const startedAt = this.clock.seal();
    return ReactiveStore.changes.addListener(({ _id, paths }) => {
      const isEdit = paths?.some((path) => indexedFields.has(topLevelField(path))) ?? true;
      // Notes that are only read into memory are told of too.
      const time = ReactiveStore.findOneRaw(_id)?.[Y_LAST_LOCAL_TIME] ?? startedAt;
      if (isEdit && time >= startedAt) this.noteSoon(_id);
    });
  }

  async prepare(): Promise<void> {
    if (this.isEmptied) await this.onWholeIndex(() => this.refill());
    await this.finish();
  }

  async noteAndFinish(): Promise<void> {
    await localStore().flushToDatabaseStore("search", [this.knowledgeBaseId]);
    // Work that is going on may have had its last look at what has changed.
    await this.finish();
    this.wake();
    await this.finish();
  }

  empty(): Promise<void> {
    return this.onWholeIndex(async () => {
      this.isEmptied = true;
      await this.finish();
      this.setSeeded(false);
      await runRepeatableTransaction(this.db, emptyingOfIndex);
    });
  }

  private onWholeIndex(work: () => Promise<void>): Promise<void> {
    return withLock(`searchIndex.${this.knowledgeBaseId}`, work);
  }

  private async refill(): Promise<void> {
    if (!this.isEmptied) return;
    this.changed.clear();
    this.seeder = undefined;
    await this.noteFromNow();
    this.isEmptied = false;
    this.wake();
  }

  private async finish(): Promise<void> {
    while (this.working) await this.working;
  }

  async raiseRecency(zibId: string): Promise<void> {
    const now = currentTimeMs();
    const [row] = await this.run("SELECT freq, freq_time FROM search_row WHERE zib = ? ORDER BY x LIMIT 1", zibId);
    if (!row) return;
    const count = 1 + decayedRecencyCount(row.freq as number, row.freq_time as number, now);
    await this.run("UPDATE search_row SET freq = ?, freq_time = ? WHERE zib = ?", count, now, zibId);
    // Its place in the index follows.
    this.noteSoon(zibId);
  }

  private noteSoon(zibId: string): void {
    this.changed.add(zibId);
    this.noteTimer.startIfNotRunning();
  }

  private wake(): void {
    if (this.isEmptied) return;
    this.working ??= this.work().finally(() => {
      this.working = undefined;
      if (this.changed.size > 0) this.noteTimer.startIfNotRunning();
      if (this.isSeeded) this.mergeTimer.startOrRestart();
    });
  }

  private async work(): Promise<void> {
    try {
      const options = { errorHandling: "propagate" } as const;
      await runJob(JobCategory.SEARCH_CACHE, "updateSearchIndex", options, () => this.catchUp());
      this.writer.forgetTexts();
    } catch (error) {
      // Nothing is lost: what was not written is still pending. Nobody is kept from their notes until then.
      captureException(error);
      this.seeder = undefined;
      TabSyncedSession.loadedSearchCache(this.knowledgeBaseId).set(true);
      await sleep(RETRY_MS);
      this.noteTimer.startIfNotRunning();
    }
  }

  /** What was edited comes before what has never had its turn. */
  private async catchUp(): Promise<void> {
    let { size } = PACE;
    for (let noteAgainAt = 0; !this.isEmptied; ) {
      const startedAt = performance.now();
      if (startedAt >= noteAgainAt) {
        await this.noteChanged();
        // During an import this takes long. The index gets as much time as it took.
        noteAgainAt = 2 * performance.now() - startedAt;
      }
      const pace = this.paceOr({ ...PACE, size });
      const updated = await this.updateNext(pace);
      size = updated === pace.size ? Math.min(2 * pace.size, LARGEST_BATCH) : PACE.size;
      if (updated > 0) continue;
      noteAgainAt = 0;
      if (!this.isSeeded) await this.seedUntilNextEdit();
      else if (this.changed.size === 0) return;
    }
  }

  private async seedUntilNextEdit(): Promise<void> {
    const { db, graph, writer } = this;
    const seeder = (this.seeder ??= await IndexSeeder.open({ db, graph, writer }));
    const isDone = await seeder.run(() => {
      TabSyncedSession.searchLoadingProgress.set(seeder.progress);
      return this.isEmptied || this.changed.size > 0 ? undefined : this.paceOr(PACE_OF_SEED);
    });
    if (isDone) this.setSeeded(true);
  }

  private async mergeWhileIdle(): Promise<void> {
    try {
      while (!this.working && !this.isEmptied) {
        if (this.isBesideSearches) return this.mergeTimer.startOrRestart();
        if (!(await this.writer.mergeFurther())) return;
        await sleep(MERGING_PAUSE_MS);
      }
    } catch (error) {
      // It goes on after the next edit.
      captureException(error);
    }
  }

  private get isBesideSearches(): boolean {
    return performance.now() - this.searchedAt < SEARCHES_GO_ON_MS;
  }

  private paceOr(usual: Pace): Pace {
    return this.isBesideSearches ? PACE_BESIDE_SEARCHES : usual;
  }

  /** The rows are made from what is stored, so that has to be written first. */
  private async noteChanged(): Promise<void> {
    if (this.changed.size === 0) return;
    const notedUpTo = this.clock.seal();
    const ids = [...this.changed];
    this.changed.clear();
    try {
      await localStore().flushToDatabaseStore("search", [this.knowledgeBaseId]);
      await runRepeatableTransaction(this.db, [
        // To the end of the list, which is worked off from there: what was written last is looked for first.
        {
          text: "INSERT OR REPLACE INTO search_pending (zib) SELECT value FROM json_each(?)",
          values: [JSON.stringify(ids)],
        },
        settingOfFlag(NOTED_UP_TO, notedUpTo),
      ]);
    } catch (error) {
      for (const id of ids) this.changed.add(id);
      throw error;
    }
  }

  /** Answers how many notes have had their turn. */
  private async updateNext({ size, pauseMs }: Pace): Promise<number> {
    const rows = await this.run("SELECT zib FROM search_pending ORDER BY place DESC LIMIT ?", size);
    if (rows.length === 0) return 0;
    await this.writer.update(rows.map(({ zib }) => zib as string));
    if (rows.length === size) await sleep(pauseMs);
    return rows.length;
  }

  /** What was written until now is left to the seeder. */
  private async noteFromNow(): Promise<void> {
    const now = this.clock.seal();
    await localStore().flushToDatabaseStore("search", [this.knowledgeBaseId]);
    await runRepeatableTransaction(this.db, [settingOfFlag(NOTED_UP_TO, now)]);
  }

  private async noteSince(time: number): Promise<void> {
    this.clock.sealUpTo(time - 1);
    for (const table of ["quanta", deletedTableOf("quanta")]) {
      await this.run(
        `INSERT OR IGNORE INTO search_pending (zib) SELECT _id FROM ${table} WHERE ${Y_LAST_LOCAL_TIME} >= ?`,
        time,
      );
    }
  }

  /** Its times never go back, whatever the computer's clock does. */
  private get clock(): StoreClock {
    return getOrCreateDatabaseForOwner(this.knowledgeBaseId).storeClock;
  }

  private setSeeded(isSeeded: boolean): void {
    if (this.isSeeded === isSeeded) return;
    this.isSeeded = isSeeded;
    this.tellWhetherSeeded();
  }

  private tellWhetherSeeded(): void {
    TabSyncedSession.searchLoading.set(!this.isSeeded);
    TabSyncedSession.loadedSearchCache(this.knowledgeBaseId).set(this.isSeeded);
  }

  private async run(text: string, ...values: SqlValue[]): Promise<SqlRow[]> {
    return (await this.db.run({ type: "usual", values: [{ text, values }] }))[0];
  }
}
