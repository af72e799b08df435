import type { IQuery, IRunRes, QueryBatch, QueryJobInfo, SqlValue } from "./sqlite_wire.ts";
import { State } from "./state.ts";

export interface QueryRunResult {
  result: IRunRes[];
  /** How long the batch waited for its turn. */
  performance: { blockTime: number };
}

export interface QueryJob extends QueryJobInfo {
  /** Counts up with every job of the runner. */
  arrival: number;
  resolve(result: QueryRunResult): void;
  reject(error: unknown): void;
}

const isTransactionJob = (job: QueryJob) => job.transactionOpts !== undefined;
const isWriteJob = (job: QueryJob) => !isTransactionJob(job) && job.hasWriteQueries;
export const isReadJob = (job: QueryJob) => !isTransactionJob(job) && !job.hasWriteQueries;
export const isOfTransaction = (transactionId: string) => (job: QueryJob) =>
  job.transactionOpts?.transactionId === transactionId;

/** The waiting jobs: first those outside transactions, newest first, then those of transactions in their order of arrival. */
export class JobsList {
  private readonly jobs = new State<readonly QueryJob[]>([]);
  private closed = false;

  getAll(): readonly QueryJob[] {
    return this.jobs.get();
  }

  /** The write or transaction job that has waited longest. */
  getOldestWriteOrTrJob(): QueryJob | undefined {
    const write = this.getAll().findLast(isWriteJob);
    const transaction = this.getAll().find(isTransactionJob);
    return write && transaction && transaction.arrival < write.arrival ? transaction : (write ?? transaction);
  }

  addNew(job: QueryJob): void {
    this.jobs.modify((jobs) => (isTransactionJob(job) ? [...jobs, job] : [job, ...jobs]));
  }

  removeJobs(removed: readonly QueryJob[]): void {
    if (removed.length === 0) return;
    const gone = new Set(removed);
    this.jobs.modify((jobs) => jobs.filter((job) => !gone.has(job)));
  }

  takeAndRemoveJobs(test: (job: QueryJob) => boolean): QueryJob[] {
    const taken = this.getAll().filter(test);
    this.removeJobs(taken);
    return taken;
  }

  /** Resolves to true as soon as there is a job, to false once the list is closed. */
  waitUntilNewAnyJob(): Promise<boolean> {
    return this.waitFor(() => true);
  }

  /** The same for a job of that transaction. It also resolves to false when the time is over. */
  waitUntilNewTrJob(transactionId: string, timeout: number): Promise<boolean> {
    return this.waitFor(isOfTransaction(transactionId), timeout);
  }

  /** Ends every wait and empties the list. Answers the jobs that nobody will run any more. */
  close(): readonly QueryJob[] {
    const left = this.getAll();
    this.closed = true;
    this.jobs.set([]);
    return left;
  }

  private waitFor(test: (job: QueryJob) => boolean, timeout?: number): Promise<boolean> {
    return new Promise((resolve) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const look = (jobs: readonly QueryJob[]) => {
        if (this.closed) finish(false);
        else if (jobs.some(test)) finish(true);
      };
      const unsubscribe = this.jobs.subscribe(look);
      const finish = (found: boolean) => {
        clearTimeout(timer);
        unsubscribe();
        resolve(found);
      };
      if (timeout !== undefined) timer = setTimeout(() => finish(false), timeout);
      look(this.getAll());
    });
  }
}

const SHOWN_STATEMENTS = 100;

/** The job for people to read: without what doesn't fit on a page, since batches can be huge. */
export function describeJob({ startedAt, queries, transactionOpts, hasWriteQueries }: QueryJobInfo): QueryJobInfo {
  return { startedAt, queries: abridgeBatch(queries), transactionOpts, hasWriteQueries };
}

function abridgeBatch(batch: QueryBatch): QueryBatch {
  if (batch.type === "usual")
    return { type: "usual", values: batch.values.slice(0, SHOWN_STATEMENTS).map(abridgeQuery) };
  const preparedValues = batch.preparedValues.slice(0, SHOWN_STATEMENTS).map(abridgeValues);
  return { type: "prepared", query: abridgeQuery(batch.query), preparedValues };
}

function abridgeQuery({ text, values }: IQuery): IQuery {
  return { text: text.slice(0, 2000), values: abridgeValues(values) };
}

function abridgeValues(values: SqlValue[]): SqlValue[] {
  return values
    .slice(0, SHOWN_STATEMENTS)
    .map((value) => (typeof value === "string" ? value.slice(0, SHOWN_STATEMENTS) : value));
}
