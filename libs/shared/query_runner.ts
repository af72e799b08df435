import {
  describeJob,
  isOfTransaction,
  isReadJob,
  JobsList,
  type QueryJob,
  type QueryRunResult,
} from "./query_runner_jobs.ts";
import { RunnerWindow } from "./query_runner_window.ts";
import { controlsTransactions, hasWriteQueries } from "./query_runner_writes.ts";
import {
  executionCount,
  type FinishedQueryJobInfo,
  type IQuery,
  type IRunRes,
  type ITransactionOpts,
  type OpenTransaction,
  type QueryBatch,
  type QueryRunnerDebugInfo,
  type RecentQueryEntry,
  type SqlValue,
} from "./sqlite_wire.ts";

type Awaitable<T> = T | Promise<T>;

/** What an engine does for the runner, all on one connection. */
export interface NativeOperations {
  execUsual(query: IQuery): Awaitable<IRunRes>;
  /** Answers one result for each list of values, or none for a statement that returns no rows. */
  execPrepared(query: IQuery, preparedValues: SqlValue[][]): Awaitable<IRunRes[]>;
  beginReadTransaction(): Awaitable<void>;
  commitTransaction(): Awaitable<void>;
  /** Does nothing when the engine has rolled back by itself, as it does when the disk is full. */
  rollbackTransaction(): Awaitable<void>;
}

/** A long import shows every 15 seconds that it still lives. */
const MAX_TRANSACTION_SILENCE = 60_000;
const RECENT_QUERIES = 100;
const LAST_RUN_JOBS = 25;
const REMEMBERED_ABORTS = 1000;

/**
 * They were not run, because of what came before them: their transaction has ended, or the database is closed. Whoever sent them
 * begins again, or is gone, as a page that was loaded anew in the middle of its work.
 */
export class RefusedQueries extends Error {
  constructor(reason: string) {
    super(`[SQL] ${reason}`);
  }
}

/**
 * Orders all SQL of one database. A batch of writes runs whole or not at all, and so does a transaction, however many batches it has;
 * nothing else writes in the meantime.
 */
export class QueryRunner {
  private readonly window = new RunnerWindow();
  private readonly jobsList = new JobsList();
  private arrivals = 0;
  /** Transactions whose first batch has come and whose last one has not. */
  private readonly openTransactionsById = new Map<string, OpenTransaction>();
  private readonly abortedTransactionIdToReason = new Map<string, string>();
  private closeReason?: string;

  private readonly currentlyRunningJobs = new Set<QueryJob>();
  private readonly lastRunJobs: FinishedQueryJobInfo[] = [];
  private readonly recentQueries: RecentQueryEntry[] = [];

  constructor(
    readonly databaseName: string,
    private readonly native: NativeOperations,
  ) {
    void this.workOffJobs();
  }

  /** Queues the batch. Answers when it has run, and for the last one of a transaction when that is committed. */
  run(queries: QueryBatch, transactionOpts?: ITransactionOpts): Promise<QueryRunResult> {
    return new Promise((resolve, reject) => {
      const refusal = this.findRefusal(queries, transactionOpts);
      if (refusal !== undefined) return reject(new RefusedQueries(refusal));
      if (transactionOpts) this.noteTransaction(transactionOpts);
      this.jobsList.addNew({
        startedAt: Date.now(),
        queries,
        transactionOpts,
        hasWriteQueries: hasWriteQueries(queries),
        arrival: this.arrivals++,
        resolve,
        reject,
      });
    });
  }

  /** Runs the batch at once, whatever else is going on: only for batches that don't write. */
  async runQueries(queries: QueryBatch): Promise<IRunRes[]> {
    if (queries.type === "prepared") return this.runPrepared(queries.query, queries.preparedValues);
    const results: IRunRes[] = [];
    for (const query of queries.values) results.push(await this.runUsual(query));
    return results;
  }

  isTransactionOpen(transactionId: string): boolean {
    return this.openTransactionsById.has(transactionId);
  }

  openTransactions(): OpenTransaction[] {
    return [...this.openTransactionsById.values()];
  }

  /** Refuses the waiting batches of the transaction. */
  abortTrJobs(transactionId: string, reason: string): void {
    for (const { queries, reject } of this.jobsList.takeAndRemoveJobs(isOfTransaction(transactionId))) {
      reject(
        new Error(`[SQL] Failed to execute ${describeStatements(queries)}, transaction aborted, reason: ${reason}`),
      );
    }
  }

  logRecentQuery(
    startedAt: number,
    text: string,
    status: RecentQueryEntry["status"],
    timings: Partial<IRunRes["performance"]>,
  ): void {
    this.recentQueries.unshift({
      startedAt,
      durationMs: Date.now() - startedAt,
      execTimeMs: roundToHundredths(timings.execTime),
      lockWaitMs: roundToHundredths(timings.lockWaitTime),
      nativeExecMs: roundToHundredths(timings.nativeExecTime),
      text: text.slice(0, 3000),
      status,
    });
    if (this.recentQueries.length > RECENT_QUERIES) this.recentQueries.pop();
  }

  debugInfo(): QueryRunnerDebugInfo {
    return {
      currentlyRunningJobs: [...this.currentlyRunningJobs].map(describeJob),
      jobsList: this.jobsList.getAll().map(describeJob),
      lastRunJobs: [...this.lastRunJobs],
      recentQueries: this.recentQueries.map((entry) => ({ ...entry, text: toOneLine(entry.text) })),
    };
  }

  /** To be called before the connection closes. What waits fails with the reason, and so does all that comes later. */
  close(reason: string): void {
    this.closeReason = reason;
    this.openTransactionsById.clear();
    for (const job of this.jobsList.close()) job.reject(new RefusedQueries(reason));
  }

  private findRefusal(queries: QueryBatch, opts: ITransactionOpts | undefined): string | undefined {
    if (this.closeReason !== undefined) return this.closeReason;
    // A transaction that SQL opened would swallow whatever is written after it.
    if (controlsTransactions(queries)) return "Transactions begin and end with transaction options, not with SQL";
    if (!opts) return undefined;
    const { transactionId, first } = opts;
    const abortReason = this.abortedTransactionIdToReason.get(transactionId);
    if (abortReason !== undefined) return `Transaction aborted already, reason: ${abortReason}`;
    const isOpen = this.openTransactionsById.has(transactionId);
    if (first && isOpen) return `Transaction ${transactionId} has begun already`;
    // Running it as a new transaction would commit half of the old one.
    if (!first && !isOpen) return `Transaction ${transactionId} is not open: it has ended, or the database was closed`;
    return undefined;
  }

  private noteTransaction({ transactionId, owner, last, rollback }: ITransactionOpts): void {
    if (last || rollback) this.openTransactionsById.delete(transactionId);
    else this.openTransactionsById.set(transactionId, { transactionId, owner });
  }

  private async workOffJobs(): Promise<void> {
    while (await this.jobsList.waitUntilNewAnyJob()) {
      const reads = this.jobsList.takeAndRemoveJobs(isReadJob).reverse();
      if (reads.length > 0) {
        this.window.change({ type: "InReadWindow" });
        await this.runReads(reads);
      }
      this.window.change({ type: "InSwitchWindow" });
      const next = this.jobsList.getOldestWriteOrTrJob();
      if (next?.transactionOpts) {
        const { transactionId } = next.transactionOpts;
        this.window.change({ type: "InTransactionWindow", transactionId });
        await this.runTransaction(transactionId);
        this.window.change({ type: "InSwitchWindow" });
      } else if (next) {
        this.window.change({ type: "InWriteWindow" });
        this.jobsList.removeJobs([next]);
        // One statement is whole by itself, and some, like VACUUM, run in no transaction.
        await this.runJob(next, () =>
          executionCount(next.queries) > 1
            ? this.inTransaction(() => this.runQueries(next.queries))
            : this.runQueries(next.queries),
        );
        this.window.change({ type: "InSwitchWindow" });
      }
      this.window.change({ type: "Idle" });
    }
    this.window.change({ type: "Paused" });
  }

  /** One transaction around them saves the engine from taking its locks for every statement. */
  private async runReads(jobs: QueryJob[]): Promise<void> {
    try {
      await this.inTransaction(async () => {
        for (const job of jobs) await this.runJob(job, () => this.runQueries(job.queries));
      });
    } catch (error) {
      // Nothing happens to those that have their answer already.
      for (const job of jobs) job.reject(error);
    }
  }

  private async runTransaction(transactionId: string): Promise<void> {
    const abort = async (reason: string) => {
      this.openTransactionsById.delete(transactionId);
      this.rememberAbort(transactionId, reason);
      this.abortTrJobs(transactionId, reason);
      await this.rollBack();
    };
    try {
      await this.native.beginReadTransaction();
    } catch (error) {
      return abort(messageOf(error));
    }
    let hasEnded = false;
    while (!hasEnded) {
      if (!(await this.jobsList.waitUntilNewTrJob(transactionId, MAX_TRANSACTION_SILENCE))) {
        return abort(this.closeReason ?? `No batch came for ${MAX_TRANSACTION_SILENCE / 1000} seconds`);
      }
      const job = this.jobsList.getAll().find(isOfTransaction(transactionId))!;
      this.jobsList.removeJobs([job]);
      const { last, rollback } = job.transactionOpts!;
      await this.runJob(job, async () => {
        try {
          hasEnded = Boolean(last || rollback);
          if (rollback) {
            await abort("It was rolled back on request");
            return [];
          }
          const result = await this.runQueries(job.queries);
          if (last) await this.native.commitTransaction();
          return result;
        } catch (error) {
          hasEnded = true;
          await abort(messageOf(error));
          throw error;
        }
      });
    }
  }

  private async inTransaction<T>(run: () => Promise<T>): Promise<T> {
    await this.native.beginReadTransaction();
    try {
      const result = await run();
      await this.native.commitTransaction();
      return result;
    } catch (error) {
      await this.rollBack();
      throw error;
    }
  }

  private async rollBack(): Promise<void> {
    try {
      await this.native.rollbackTransaction();
    } catch (error) {
      // Whatever came next would be written into the transaction that is still open, and be lost with it.
      this.close(`The database could not undo a failed transaction: ${messageOf(error)}`);
    }
  }

  private rememberAbort(transactionId: string, reason: string): void {
    this.abortedTransactionIdToReason.set(transactionId, reason);
    if (this.abortedTransactionIdToReason.size <= REMEMBERED_ABORTS) return;
    const [oldest] = this.abortedTransactionIdToReason.keys();
    this.abortedTransactionIdToReason.delete(oldest!);
  }

  /** Never fails: the failure goes to the one who waits for the job. */
  private async runJob(job: QueryJob, run: () => Promise<IRunRes[]>): Promise<void> {
    const begunAt = Date.now();
    const blockDuration = begunAt - job.startedAt;
    this.currentlyRunningJobs.add(job);
    try {
      job.resolve({ result: await run(), performance: { blockTime: blockDuration } });
    } catch (error) {
      job.reject(error);
    }
    this.currentlyRunningJobs.delete(job);
    this.lastRunJobs.unshift({ ...describeJob(job), runDuration: Date.now() - begunAt, blockDuration });
    if (this.lastRunJobs.length > LAST_RUN_JOBS) this.lastRunJobs.pop();
  }

  private async runUsual(query: IQuery): Promise<IRunRes> {
    const startedAt = Date.now();
    try {
      const result = await this.native.execUsual(query);
      this.logRecentQuery(startedAt, query.text, "done", result.performance);
      return result;
    } catch (error) {
      this.logRecentQuery(startedAt, query.text, "failed", {});
      throw error;
    }
  }

  private async runPrepared(query: IQuery, preparedValues: SqlValue[][]): Promise<IRunRes[]> {
    const startedAt = Date.now();
    try {
      const results = await this.native.execPrepared(query, preparedValues);
      const execTime = results.reduce((sum, result) => sum + result.performance.execTime, 0);
      this.logRecentQuery(startedAt, query.text, "done", results.length > 0 ? { execTime } : {});
      return results;
    } catch (error) {
      this.logRecentQuery(startedAt, query.text, "failed", {});
      throw error;
    }
  }
}

/** Without their values: those are the user's notes, and error messages get around. */
function describeStatements(batch: QueryBatch): string {
  const queries = batch.type === "prepared" ? [batch.query] : batch.values;
  return JSON.stringify(queries.slice(0, 10).map(({ text }) => text.slice(0, 100)));
}

function toOneLine(sql: string): string {
  return sql.replace(/\s+/g, " ").slice(0, 300);
}

function roundToHundredths(ms: number | undefined): number | undefined {
  return ms === undefined ? undefined : Math.round(ms * 100) / 100;
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
