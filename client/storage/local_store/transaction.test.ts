/*
 * Feeds three inserts to `runAllInTransaction` through a fake client that records the options of
 * each request and fails the second one, then checks which requests went out.
 */
import { expect, test } from "vitest";
import type { ITransactionOpts } from "#libs/shared/sqlite_wire.ts";
import { runAllInTransaction } from "./transaction.ts";

test("a transaction whose connection is lost is ended: the server would wait for the rest, and everybody behind it", async () => {
  const sent: (ITransactionOpts | undefined)[] = [];
  const client = {
    async run(_: unknown, options?: ITransactionOpts) {
      sent.push(options);
      if (sent.length === 2) throw new Error("lost");
      return [];
    },
  };
  // Each statement is too long for a batch with another.
  const queries = ["a", "b", "c"].map((name) => ({
    text: `INSERT INTO ${name} VALUES (?)`,
    values: ["x".repeat(5e6)],
  }));
  await expect(runAllInTransaction(client, queries)).rejects.toThrow("lost");
  // The lengths must match too: after the failure only the rollback may follow, and the insert
  // into `c` is never sent.
  expect(sent).toMatchObject([{ first: true }, { first: false }, { rollback: true }]);
});
