import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { NamedTimer } from "#client/runtime/named_timer.ts";
import { sleep } from "#client/runtime/sleep.ts";
import { topLevelField } from "#client/storage/documents/nested_fields.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { JobCategory } from "#client/storage/jobs/job_categories.ts";
import { localStore } from "#client/storage/jobs/needs.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { getKeyValueStoreValue } from "#client/storage/local_store/key_value_store.ts";
import { deletedTableOf } from "#client/storage/local_store/schema.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { runRepeatableTransaction } from "#client/storage/local_store/transaction.ts";
import { isDocument } from "#client/storage/tinygraph/queries/kind_tests.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import type { SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { IndexWriter } from "./index_writer.ts";
import { decayedRecencyCount } from "./ranking.ts";
import { getSearchEngine } from "./search_engine.ts";

/**
 * The heavy worker's part of search. Every changed note first waits in the table `search_pending`, together with the time
 * up to which all changes have got there. So whatever a killed process leaves behind is found again at the next start.
 */

const SEEDED = "isInitiallySeeded5";
const NOTED_UP_TO = "searchIndexNotedUpTo";
/** After an edit, how long the index waits for more. */
const NOTE_DELAY_MS = 200;
/** A window may hand a change over some time after it was made. */
const LATEST_HAND_OVER_MS = 10 * 60_000;
const RETRY_MS = 5000;
/** Searches wait while a batch is written, so that batches are small and leave room between them. */
const BATCH = { size: 25, pauseMs: 10 };
/** While nothing can be found yet, being done soon counts more. */
const FIRST_BATCH = { size: 1000, pauseMs: 10 };
const NOTED_AT_ONCE = 20_000;

/** What of a note shows in the index. */
const indexedFields: ReadonlySet<string> = new Set([
  ZibFieldKeys.KEY,
  ZibFieldKeys.VALUE,
  ZibFieldKeys.PARENT,
  ZibFieldKeys.TYPE,
  ZibFieldKeys.PORTAL_TYPE,
  ZibFieldKeys.ALIASES,
  ZibFieldKeys.SEARCH_ALIASES,
  ZibFieldKeys.APPLIED_POWERUPS,
  ZibFieldKeys.POWERUP_SLOTS,
  ZibFieldKeys.REPRESENTS_POWERUP,
  ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR,
]);

const upkeeps = new Map<KnowledgeBaseId, Promise<IndexUpkeep>>();

/** Keeps the index of a knowledge base current from now on. Resolves when it is. */
export async function prepareSearchIndex(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).finish();
}

/** Resolves when everything can be found that windows have handed over. */
export async function finishSearchIndex(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).noteAndFinish();
}

/** Builds the index anew from the stored notes. */
export async function reloadSearchCache(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).rebuild();
}

/** Somebody chose the note from a list of results: it comes earlier next time. */
export async function raiseSearchRecency(knowledgeBaseId: KnowledgeBaseId, zibId: string): Promise<void> {
  await (await upkeepOf(knowledgeBaseId)).raiseRecency(zibId);
}

function upkeepOf(knowledgeBaseId: KnowledgeBaseId): Promise<IndexUpkeep> {
  let upkeep = upkeeps.get(knowledgeBaseId);
  if (!upkeep) {
    upkeep = openUpkeep(knowledgeBaseId);
    upkeeps.set(knowledgeBaseId, upkeep);
    upkeep.catch(() => upkeeps.delete(knowledgeBaseId));
  }
  return upkeep;
}

async function openUpkeep(knowledgeBaseId: KnowledgeBaseId): Promise<IndexUpkeep> {
  const { db } = await getSearchEngine(knowledgeBaseId);
  const upkeep = new IndexUpkeep(knowledgeBaseId, db, await getTinyGraphAsync(knowledgeBaseId));
  await upkeep.start();
  return upkeep;
}

class IndexUpkeep {
  private readonly writer: IndexWriter;
  /** Every note has had its turn. */
  private isSeeded = false;
  /** Until all are pending, an empty list of pending notes means nothing. */
  private isNotingAll = false;
  private readonly changed = new Set<string>();
  private readonly noteTimer = new NamedTimer("noteChangesForSearch", () => this.wake(), NOTE_DELAY_MS);
  private working?: Promise<void>;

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
      await localStore().flushToDatabaseStore("search");
      this.isSeeded = (await getKeyValueStoreValue(this.knowledgeBaseId, SEEDED)) !== null;
      const upTo = await getKeyValueStoreValue(this.knowledgeBaseId, NOTED_UP_TO);
      if (upTo === null) await this.noteAll();
      else await this.noteSince(Number(upTo) - LATEST_HAND_OVER_MS);
    } catch (error) {
      stopListening();
      throw error;
    }
    this.tellWhetherSeeded();
    this.wake();
  }

  private listen(): () => void {
    const { ReactiveStore } = getZibCollection(this.knowledgeBaseId);
    const startedAt = currentTimeMs();
    return ReactiveStore.changes.addListener(({ _id, paths }) => {
      const isEdit = paths?.some((path) => indexedFields.has(topLevelField(path))) ?? true;
      // Notes that are only read into memory are told of too.
      const time = ReactiveStore.findOneRaw(_id)?.[Y_LAST_LOCAL_TIME] ?? startedAt;
      if (isEdit && time >= startedAt - LATEST_HAND_OVER_MS) this.noteSoon(_id);
    });
  }

  async finish(): Promise<void> {
    while (this.working) await this.working;
  }

  async noteAndFinish(): Promise<void> {
    await localStore().flushToDatabaseStore("search");
    this.wake();
    await this.finish();
  }

  async rebuild(): Promise<void> {
    this.isNotingAll = true;
    try {
      await this.finish();
      this.setSeeded(false);
      const flags = JSON.stringify([SEEDED, NOTED_UP_TO]);
      await runRepeatableTransaction(this.db, [
        { text: "INSERT INTO search_text(search_text) VALUES('delete-all')", values: [] },
        { text: "DELETE FROM search_row", values: [] },
        { text: "DELETE FROM key_value_store WHERE key IN (SELECT value FROM json_each(?))", values: [flags] },
      ]);
      await localStore().flushToDatabaseStore("search");
      await this.noteAll();
    } finally {
      this.isNotingAll = false;
    }
    this.wake();
    await this.finish();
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
    if (this.isNotingAll) return;
    this.working ??= this.work().finally(() => {
      this.working = undefined;
      if (this.changed.size > 0) this.noteTimer.startIfNotRunning();
    });
  }

  private async work(): Promise<void> {
    try {
      const options = { errorHandling: "propagate" } as const;
      const isDone = await runJob(JobCategory.SEARCH_CACHE, "updateSearchIndex", options, () => this.catchUp());
      if (!isDone) return;
      this.writer.forgetTexts();
      if (!this.isSeeded) await this.run(SET_FLAG, SEEDED, "true");
      this.setSeeded(true);
    } catch (error) {
      // Nothing is lost: what was not written is still pending. Nobody is kept from their notes until then.
      captureException(error);
      TabSyncedSession.loadedSearchCache(this.knowledgeBaseId).set(true);
      await sleep(RETRY_MS);
      this.noteTimer.startIfNotRunning();
    }
  }

  /** Answers false when it made way for work on the whole index. */
  private async catchUp(): Promise<boolean> {
    const all = this.isSeeded ? 0 : await this.countPending();
    let done = 0;
    for (let noteAgainAt = 0; !this.isNotingAll; ) {
      const startedAt = currentTimeMs();
      if (startedAt >= noteAgainAt) {
        await this.noteChanged();
        // During an import this takes long. The index gets as much time as it took.
        noteAgainAt = 2 * currentTimeMs() - startedAt;
      }
      const updated = await this.updateNext();
      if (updated === 0) {
        if (this.changed.size === 0) return true;
        noteAgainAt = 0;
      }
      done += updated;
      if (!this.isSeeded) TabSyncedSession.searchLoadingProgress.set(Math.min(done / Math.max(all, 1), 1));
    }
    return false;
  }

  /** The rows are made from what is stored, so that has to be written first. */
  private async noteChanged(): Promise<void> {
    if (this.changed.size === 0) return;
    const notedUpTo = currentTimeMs();
    const ids = [...this.changed];
    this.changed.clear();
    try {
      await localStore().flushToDatabaseStore("search");
      await runRepeatableTransaction(this.db, [
        // To the end of the list, which is worked off from there: what was written last is looked for first.
        {
          text: "INSERT OR REPLACE INTO search_pending (zib) SELECT value FROM json_each(?)",
          values: [JSON.stringify(ids)],
        },
        { text: SET_FLAG, values: [NOTED_UP_TO, String(notedUpTo)] },
      ]);
    } catch (error) {
      for (const id of ids) this.changed.add(id);
      throw error;
    }
  }

  /** Answers how many notes have had their turn. */
  private async updateNext(): Promise<number> {
    const { size, pauseMs } = this.isSeeded ? BATCH : FIRST_BATCH;
    const rows = await this.run("SELECT zib FROM search_pending ORDER BY place DESC LIMIT ?", size);
    if (rows.length === 0) return 0;
    await this.writer.update(
      rows.map(({ zib }) => zib as string),
      !this.isSeeded,
    );
    if (rows.length === size) await sleep(pauseMs);
    return rows.length;
  }

  private async countPending(): Promise<number> {
    const [row] = await this.run("SELECT count(*) AS count FROM search_pending");
    return row.count as number;
  }

  private async noteAll(): Promise<void> {
    const startedAt = currentTimeMs();
    const { last } = this.graph.graph.zibs;
    this.isNotingAll = true;
    try {
      for (let from = 0; from <= last; from += NOTED_AT_ONCE) {
        await this.run(
          `INSERT OR IGNORE INTO search_pending (zib) SELECT _id FROM quanta WHERE ${X_NUMBER_ID} > ? AND ${X_NUMBER_ID} <= ?`,
          from,
          from + NOTED_AT_ONCE,
        );
      }
      // To the end of the list, where work begins: what people look for by name is found within seconds.
      await this.run(
        `INSERT OR REPLACE INTO search_pending (zib)
          SELECT _id FROM quanta WHERE ${X_NUMBER_ID} IN (SELECT value FROM json_each(?))`,
        JSON.stringify(this.graph.graph.zibsOfKind(isDocument)),
      );
      await this.run(SET_FLAG, NOTED_UP_TO, String(startedAt));
    } finally {
      this.isNotingAll = false;
    }
  }

  private async noteSince(time: number): Promise<void> {
    for (const table of ["quanta", deletedTableOf("quanta")]) {
      await this.run(
        `INSERT OR IGNORE INTO search_pending (zib) SELECT _id FROM ${table} WHERE ${Y_LAST_LOCAL_TIME} >= ?`,
        time,
      );
    }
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

const SET_FLAG =
  "INSERT INTO key_value_store (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value";
