import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { IQuery, QueryBatch, SqlRow } from "#libs/shared/sqlite_wire.ts";
import { generateId } from "../ids/document_id.ts";
import { MessageError } from "../jobs/message_error.ts";
import { refusalIn, untilDiskTakesIt } from "../sqlite/refused_writes.ts";
import { getSqliteServerState } from "../sqlite/server_state.ts";
import { LONGEST_RETRYING_MS, LostConnection, RETRY_MS } from "../sqlite/sqlite_server_backend.ts";
import type { SqlClient } from "./sql_client.ts";

const NOTHING: QueryBatch = { type: "usual", values: [] };
const MAX_BATCH_TEXT = 4_000_000;
/** From so many rows on, one prepared statement is faster than as many single ones. */
const MIN_PREPARED_ROWS = 8;

/** Runs `body` in one transaction: everything that it runs is committed together, or nothing when it fails. */
export async function runInAtomicTransaction<T>(
  client: SqlClient,
  body: (transaction: SqlClient) => Promise<T>,
): Promise<T> {
  const transactionId = generateId();
  let isOpen = false;
  const transaction: SqlClient = {
    run(batch) {
      const first = !isOpen;
      isOpen = true;
      return client.run(batch, { transactionId, first });
    },
  };
  try {
    const result = await body(transaction);
    if (isOpen) await client.run(NOTHING, { transactionId, last: true });
    return result;
  } catch (failure) {
    if (isOpen) await rollBack(client, transactionId, failure);
    throw failure;
  }
}

/** Runs statements that are all known in one transaction, in as few requests as their size allows. */
export async function runAllInTransaction(client: SqlClient, queries: IQuery[]): Promise<SqlRow[][]> {
  const batches = toBatches(queries);
  const run = () => runBatches(client, batches);
  return client.isInTransaction ? run().catch(endOnFullDisk) : untilDiskTakesIt(client, run);
}

/** What came before in the larger transaction is undone, so that nothing can be repeated. The store itself is as it was. */
function endOnFullDisk(failure: Error): never {
  throw refusalIn(failure.message) === "full" ? new MessageError(failure.message, { cause: failure }) : failure;
}

async function runBatches(client: SqlClient, batches: QueryBatch[]): Promise<SqlRow[][]> {
  const transactionId = generateId();
  const rows: SqlRow[][] = [];
  try {
    for (const [position, batch] of batches.entries()) {
      const last = position === batches.length - 1;
      rows.push(...(await client.run(batch, { transactionId, first: position === 0, last })));
    }
  } catch (failure) {
    await rollBack(client, transactionId, failure);
    throw failure;
  }
  return rows;
}

/**
 * The server has already undone a transaction in which a statement failed. Of a connection that was lost it knows nothing: it
 * would wait for the rest, and everybody behind it.
 */
async function rollBack(client: SqlClient, transactionId: string, failure: unknown): Promise<void> {
  const ended = client.run(NOTHING, { transactionId, rollback: true }).catch(() => {});
  // That may take until there is a connection again.
  if (!isLostConnection(failure)) await ended;
}

/**
 * For statements that may be run twice without harm: goes on after the database server was restarted, although nobody knows
 * whether the interrupted transaction was committed.
 */
export function runRepeatableTransaction(client: SqlClient, queries: IQuery[]): Promise<void> {
  return repeatWhenInterrupted(async () => void (await runAllInTransaction(client, queries)));
}

/** Does again with the next server what the end of one has interrupted. */
export async function repeatWhenInterrupted(work: () => Promise<void>): Promise<void> {
  const giveUpAt = performance.now() + LONGEST_RETRYING_MS;
  for (;;) {
    const serverBefore = getSqliteServerState();
    try {
      return await work();
    } catch (error) {
      // A new server refuses the rest of a transaction that began with the old one.
      const isInterrupted = isLostConnection(error) || getSqliteServerState() !== serverBefore;
      if (!isInterrupted || performance.now() > giveUpAt) throw error;
      await sleep(RETRY_MS);
    }
  }
}

function isLostConnection(error: unknown): boolean {
  return error instanceof Error && (error instanceof LostConnection || isLostConnection(error.cause));
}

/** Joins neighbours of one text to prepared batches and the rest to usual ones, none of them too large to send. */
export function toBatches(queries: IQuery[]): QueryBatch[] {
  const batches: QueryBatch[] = [];
  let usual: IQuery[] = [];
  let usualSize = 0;
  const endUsual = () => {
    if (usual.length > 0) batches.push({ type: "usual", values: usual });
    usual = [];
    usualSize = 0;
  };
  for (const { run, size } of runsOfSameText(queries)) {
    if (run.length >= MIN_PREPARED_ROWS || usualSize + size > MAX_BATCH_TEXT) endUsual();
    if (run.length >= MIN_PREPARED_ROWS) {
      const query = { text: run[0]!.text, values: [] };
      batches.push({ type: "prepared", query, preparedValues: run.map(({ values }) => values) });
    } else {
      usual.push(...run);
      usualSize += size;
    }
  }
  endUsual();
  return batches;
}

function* runsOfSameText(queries: IQuery[]): Generator<{ run: IQuery[]; size: number }> {
  let run: IQuery[] = [];
  let size = 0;
  for (const query of queries) {
    if (run.length > 0 && (run[0]!.text !== query.text || size > MAX_BATCH_TEXT)) {
      yield { run, size };
      run = [];
      size = 0;
    }
    run.push(query);
    for (const value of query.values) size += typeof value === "string" ? value.length : 8;
  }
  if (run.length > 0) yield { run, size };
}
