/*
 * Drives the runner against a fake engine that notes each statement it is given, so that the order
 * in `executed` shows what ran together, what was rolled back and what never ran. Tests send
 * batches, wait for their promises and compare that list. The last three blocks leave the runner
 * aside and check the jobs list, the window's transitions and the recognition of writes directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { QueryRunner } from "./query_runner.ts";
import { JobsList, type QueryJob } from "./query_runner_jobs.ts";
import { RunnerWindow, type RunnerWindowState } from "./query_runner_window.ts";
import { hasWriteQueries } from "./query_runner_writes.ts";
import type { ITransactionOpts, QueryBatch } from "./sqlite_wire.ts";

/** What reached the engine, in order. Statements that contain "broken" fail there. */
let executed: string[];
let runner: QueryRunner;

beforeEach(() => {
  executed = [];
  const performance = { execTime: 1.23456, prepareTime: 0 };
  const execute = async (text: string) => {
    // Noted before it can fail, so a broken statement still stands in the list, ahead of its
    // ROLLBACK.
    executed.push(text);
    if (text.includes("broken")) throw new Error("It broke");
  };
  runner = new QueryRunner("kessaro-a", {
    async execUsual({ text }) {
      await execute(text);
      return { rows: [{ text }], performance };
    },
    async execPrepared({ text }, preparedValues) {
      for (const values of preparedValues) await execute(`${text} ${values}`);
      // With no results the runner has no execution time to add up and logs the batch without one.
      return [];
    },
    beginReadTransaction: () => execute("BEGIN"),
    commitTransaction: () => execute("COMMIT"),
    rollbackTransaction: () => execute("ROLLBACK"),
  });
});
afterEach(() => {
  // One test replaces the timers; without this the later ones would run on a clock that nobody
  // advances.
  vi.useRealTimers();
  runner.close("The test is over");
});

const usual = (...texts: string[]): QueryBatch => ({
  type: "usual",
  values: texts.map((text) => ({ text, values: [] })),
});
/**
 * Without options this is a middle batch of transaction "t", which is refused unless a `first` one
 * has come before.
 */
const inTransaction = (text: string, opts: Partial<ITransactionOpts> = {}) =>
  runner.run(usual(text), { transactionId: "t", ...opts });

test("waiting reads run together and first, waiting writes one by one in the order in which they came", async () => {
  // `run` queues synchronously, so all five wait before the runner's loop goes on. The reads share
  // one transaction; of the writes only the batch with two statements gets its own BEGIN and
  // COMMIT.
  const waitTimes = await Promise.all(
    [usual("UPDATE 1"), usual("SELECT 1"), usual("UPDATE 2", "UPDATE 3"), usual("VACUUM"), usual("SELECT 2")].map(
      async (batch) => (await runner.run(batch)).performance.blockTime,
    ),
  );
  expect(executed.join(", ")).toBe(
    "BEGIN, SELECT 1, SELECT 2, COMMIT, UPDATE 1, BEGIN, UPDATE 2, UPDATE 3, COMMIT, VACUUM",
  );
  expect(waitTimes.every((time) => time >= 0)).toBe(true);
});

test("a batch that fails half way is undone and holds nothing up", async () => {
  const prepared: QueryBatch = {
    type: "prepared",
    query: { text: "INSERT", values: [] },
    preparedValues: [["a"], ["broken"], ["b"]],
  };
  await expect(runner.run(prepared)).rejects.toThrow("It broke");
  await runner.run(usual("UPDATE 1"));
  expect(executed).toEqual(["BEGIN", "INSERT a", "INSERT broken", "ROLLBACK", "UPDATE 1"]);
  // Newest first: the UPDATE, then the prepared batch, which is logged once for all its lists of
  // values.
  expect(runner.debugInfo().recentQueries.map(({ status }) => status)).toEqual(["done", "failed"]);
});

test("nothing else is written between the batches of a transaction", async () => {
  const first = inTransaction("INSERT 1", { first: true });
  const otherWrite = runner.run(usual("UPDATE"));
  const otherTransaction = runner.run(usual("DELETE"), { transactionId: "u", first: true, last: true });
  await first;
  // `runQueries` passes the queue by. Through `run` this read would wait for the loop, which stays
  // with "t" until that ends, while the last batch is sent only after the read.
  await runner.runQueries(usual("SELECT"));
  await inTransaction("INSERT 2", { last: true });
  await Promise.all([otherWrite, otherTransaction]);
  expect(executed.join(", ")).toBe("BEGIN, INSERT 1, SELECT, INSERT 2, COMMIT, UPDATE, BEGIN, DELETE, COMMIT");
});

test("a transaction ends with its first failure, and the rest of it is refused", async () => {
  await inTransaction("INSERT", { first: true });
  const failing = inTransaction("INSERT broken");
  // Already queued when the failure comes, so `abortTrJobs` rejects it. The batch sent afterwards
  // is turned away on arrival, by the remembered abort.
  const waiting = inTransaction("INSERT");
  await expect(failing).rejects.toThrow("It broke");
  await expect(waiting).rejects.toThrow(/^\[SQL\] Failed to execute .*, transaction aborted, reason: It broke$/);
  await expect(inTransaction("INSERT", { last: true })).rejects.toThrow(
    "[SQL] Transaction aborted already, reason: It broke",
  );
  expect(executed).toEqual(["BEGIN", "INSERT", "INSERT broken", "ROLLBACK"]);
});

test("a transaction can be rolled back by its owner", async () => {
  await inTransaction("INSERT", { first: true });
  // The statement is skipped, yet the promise resolves, with no results.
  await inTransaction("never run", { rollback: true });
  await runner.run(usual("UPDATE"));
  expect(executed).toEqual(["BEGIN", "INSERT", "ROLLBACK", "UPDATE"]);
});

test("a transaction that falls silent gives way after a minute, not sooner", async () => {
  vi.useFakeTimers();
  await inTransaction("INSERT", { first: true });
  const waiting = runner.run(usual("UPDATE"));
  await vi.advanceTimersByTimeAsync(59_000);
  expect(executed).toEqual(["BEGIN", "INSERT"]);
  // 59,000 + 1000 ms reach the limit of 60,000 exactly.
  await vi.advanceTimersByTimeAsync(1000);
  await waiting;
  expect(executed).toEqual(["BEGIN", "INSERT", "ROLLBACK", "UPDATE"]);
});

test.each<[string, () => Promise<unknown>]>([
  ["Transaction t is not open", () => inTransaction("INSERT", { last: true })],
  [
    "Transaction t has begun already",
    () => inTransaction("INSERT", { first: true }).then(() => inTransaction("INSERT", { first: true })),
  ],
  ["Transactions begin and end with transaction options", () => runner.run(usual("SELECT", "-- now\n begin"))],
])("refuses what would tear transactions apart: %s", async (message, run) => {
  await expect(run()).rejects.toThrow(message);
});

test("closing it fails what waits and what comes later", async () => {
  await inTransaction("INSERT", { first: true });
  const waiting = runner.run(usual("UPDATE"));
  // The loop is waiting for the next batch of "t" here. It gets none and aborts, hence the
  // ROLLBACK. The later batch fails with "Closed" because the close reason is looked at before any
  // remembered abort.
  runner.close("Closed");
  await expect(waiting).rejects.toThrow("Closed");
  await expect(inTransaction("INSERT", { last: true })).rejects.toThrow("Closed");
  expect(executed).toEqual(["BEGIN", "INSERT", "ROLLBACK"]);
});

test("debug information holds the newest 100 statements, each on one line", async () => {
  for (let i = 0; i <= 100; i++) await runner.runQueries(usual(`SELECT\n  \t${i} ${"x".repeat(400)}`));
  const { recentQueries } = runner.debugInfo();
  expect(recentQueries).toHaveLength(100);
  // 101 runs push out number 0, so the last entry is number 1. "SELECT 1 " takes 9 of the 300
  // characters and leaves 291.
  expect(recentQueries[99]).toMatchObject({ text: `SELECT 1 ${"x".repeat(291)}`, execTimeMs: 1.23, status: "done" });
});

test("waiting jobs stand newest first, those of transactions behind them in their order", () => {
  const jobs = new JobsList();
  for (const name of ["A", "t1", "B", "t2", "C"]) {
    jobs.addNew({
      queries: usual(name),
      transactionOpts: name.startsWith("t") ? { transactionId: "t" } : undefined,
    } as QueryJob);
  }
  // The runner depends on this order: it takes the first match as the next batch of a transaction,
  // and reverses the reads to run the oldest first.
  expect(jobs.getAll().flatMap(({ queries }) => queries.type === "usual" && queries.values[0].text)).toEqual([
    "C",
    "B",
    "A",
    "t1",
    "t2",
  ]);
});

// Each list starts from Idle, and the first is the way the loop goes for a write.
test.each<[RunnerWindowState["type"][], string | undefined]>([
  [["InSwitchWindow", "InWriteWindow", "InSwitchWindow", "Idle"], undefined],
  [["InWriteWindow"], "Transition from Idle to InWriteWindow is not allowed"],
  [["Paused", "Idle", "Paused", "InSwitchWindow"], "Transition from Paused to InSwitchWindow is not allowed"],
])("window changes %j: %s", (types, failure) => {
  const window = new RunnerWindow();
  const run = () => {
    for (const type of types) window.change({ type } as RunnerWindowState);
  };
  if (failure) expect(run).toThrow(failure);
  else run();
});

// Words such as "update" must not turn a read into a write when they stand in names, strings or
// comments.
test.each<[boolean, string]>([
  [true, "insert into t values (?)"],
  [true, "WITH a AS (SELECT 1) INSERT INTO t SELECT * FROM a"],
  [true, "/* why */ -- because\n UPDATE t SET a = 1 RETURNING a"],
  [true, "REPLACE INTO t VALUES (1)"],
  [true, "PRAGMA user_version = 3"],
  [true, "Create Index i ON t(a)"],
  [false, "SELECT replace(a, 'x', 'y'), updated FROM deleted_quanta WHERE b = 'please delete' /* insert */"],
  [false, `SELECT "update", [drop], \`alter\` FROM t`],
  [false, "PRAGMA table_info(t)"],
])("writes: %s, %s", (writes, text) => {
  expect(hasWriteQueries({ type: "prepared", query: { text, values: [] }, preparedValues: [] })).toBe(writes);
  // One write makes the whole batch a write, even behind a SELECT.
  expect(hasWriteQueries(usual("SELECT 1", text))).toBe(writes);
});
