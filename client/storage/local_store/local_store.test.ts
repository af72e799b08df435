/*
 * Tests the document store, the batching of statements and the migrations against one SQLite test
 * server that the whole file shares. Documents are written through the store's own builder and a
 * transaction, then read back through the store's methods. Raw statements sent to the server
 * create tables, put rows into special states and look at results from outside the store. Spies on
 * the server's run method show how many statements a read takes and what their texts are.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { DocumentPart } from "./document_part.ts";
import { runMigrations } from "./migrations.ts";
import { documentTable, localSchemaMigrations } from "./schema.ts";
import type { SqlClient } from "./sql_client.ts";
import { SqliteCollectionStore } from "./sqlite_collection_store.ts";
import { runAllInTransaction, toBatches } from "./transaction.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

const clientOf = (database: string): SqlClient => ({
  run: (batch, transactionOpts) => server.run(database, batch, transactionOpts),
});
/**
 * No other window competes here, so the lock runs its task at once.
 */
const lockFn = <T>(run: () => Promise<T>) => run();

/**
 * The random default name keeps tests apart, as they share the "stores" database. A test passes a
 * name of its own when it addresses the table in raw SQL.
 */
async function storeWith(documents: StoredDocument[], table = `t${Math.random().toString(36).slice(2)}`) {
  const client = clientOf("stores");
  await server.query("stores", documentTable(table));
  const store = new SqliteCollectionStore(table, client);
  await write(store, documents);
  return store;
}

/**
 * Lists of changed fields belong to documents by position; a document without a list is written
 * whole.
 */
async function write(store: SqliteCollectionStore, documents: StoredDocument[], ...changedFields: string[][]) {
  const item = store.builder.bulkPut(documents, { changedFields });
  await runAllInTransaction(clientOf("stores"), item.type === "sql" ? item.queries : []);
}

test("reading by time returns each row once, in order, and only rows with a time", async () => {
  const count = 25_000;
  // Padded ids make text order equal number order; unpadded, "10" would sort before "2". All but
  // 20 rows share y = 100, so page borders fall among equal values and only the id can tell where
  // to go on.
  const documents: StoredDocument[] = Array.from({ length: count }, (_, i) => ({
    _id: String(i).padStart(6, "0"),
    y: i < 20 ? i : 100,
  }));
  documents.push({ _id: "absent" }, { _id: "marked", y: undefined });
  const store = await storeWith(documents, "by_time");
  // A text sorts after every number in SQLite, so y > 10 alone would also return this row.
  await server.query("stores", "UPDATE by_time SET doc = json_set(doc, '$.y', '__UNDEFINED__') WHERE _id = 'marked'");

  // Expects 9 rows with y from 11 to 19 and 24,980 with y = 100, which takes three ordered pages:
  // 10,000, 10,000 and 4,989.
  const after = await store.wherePropertyIsGreaterThan("y", 10, false, undefined, true);
  expect(after.map(({ _id }) => _id)).toEqual(documents.slice(11, count).map(({ _id }) => _id));
  expect(await store.wherePropertyIsGreaterThan("y", 10, true, 2, true)).toHaveLength(2);
  // Downwards only the value falls: rows with y = 100 still come by rising id, followed by 19 down
  // to 0.
  const before = await store.wherePropertyIsLessOrGreaterThan("y", 100, true, undefined, true, false);
  expect(before.map(({ _id }) => _id)).toEqual(
    [...documents.slice(20, count), ...documents.slice(0, 20).reverse()].map(({ _id }) => _id),
  );
  // NULL sorts first, so "absent" is at place 0 and the slice begins after it.
  expect((await store.getOrderedFields(["y", "_id"])).slice(1, 3)).toEqual([
    [0, "000000"],
    [1, "000001"],
  ]);
  expect(await store.findOne("marked")).toEqual({ _id: "marked", y: undefined });
  expect(await store.fetchAll()).toHaveLength(count + 2);
});

test("a table is read in pages until one is not full", async () => {
  const store = await storeWith(Array.from({ length: 1000 }, (_, i) => ({ _id: `${i}` })));
  const run = vi.spyOn(server, "run");
  expect(await store.fetchAll()).toHaveLength(1000);
  // The first page is exactly full, which leaves open whether more rows follow; the second, empty
  // one settles it.
  expect(run).toHaveBeenCalledTimes(2);
  run.mockRestore();
});

test("parts of all documents hold what was asked for, and of a list no more than is needed", async () => {
  const good = { score: 1, at: 3 };
  const bad = { score: 0 };
  // The first text holds a letter of two bytes, a NUL and a quote that JSON escapes, so cutting it
  // out by wrong lengths or without unescaping would show.
  const documents: StoredDocument[] = [
    { _id: "known", x: 1, text: 'é\u0000"', h: [bad, good] },
    { _id: "forgotten", x: 2, "key,u": 5, h: [good, bad] },
    { _id: "never asked", x: 3, text: null, h: [] },
    { _id: "without list", x: 4, text: undefined },
  ];
  const store = await storeWith(documents, "parts");
  await server.query("stores", "UPDATE parts SET doc = json_set(doc, '$.text', '__UNDEFINED__') WHERE x = 4");
  // Empties only the column; a row without a number id is expected back with x = 0.
  await server.query("stores", "UPDATE parts SET x = NULL WHERE x = 3");
  const read = async (part: DocumentPart, from = store) => {
    const found: StoredDocument[] = [];
    for await (const page of from.readParts(part)) found.push(...page);
    return found;
  };
  const shortened = { list: "h", field: "score", numbers: [0.5, 1] };
  expect(await read({ only: ["text", "key,u"], shortened })).toEqual([
    { _id: "known", x: 1, text: 'é\u0000"', h: [good] },
    { _id: "forgotten", x: 2, "key,u": 5, h: [good, bad] },
    { _id: "never asked", x: 0, h: [] },
    { _id: "without list", x: 4 },
  ]);
  const texts = [["plain"], [" "], ["two", "items"], [{ i: "m", text: "bold", b: true }], "no list"];
  const notes = await storeWith(
    texts.map((text, index) => ({ _id: `${index}`, x: index + 1, text })),
    "texts",
  );
  const shown = (await read({ plainTexts: ["text", "never there"] }, notes)).map(({ text }) => text);
  // Only the list with a single, non-blank string is replaced, by the name of its field: ["plain"]
  // becomes ["text"]. A blank, two items, a formatted item and a bare string come back unchanged.
  // Sorting both sides leaves the order of rows out of the comparison.
  expect(shown.sort()).toEqual([["text"], ...texts.slice(1)].sort());
  expect(await read({ without: ["text", "h"] })).toEqual([
    { _id: "known", x: 1 },
    { _id: "forgotten", x: 2, "key,u": 5 },
    { _id: "never asked", x: 0 },
    { _id: "without list", x: 4 },
  ]);
});

test("rows are found by fields, ids and number ids", async () => {
  const store = await storeWith([
    { _id: "a", x: 5, "key,u": 1, done: true },
    { _id: "b", x: 9, "key,u": null },
    { _id: "c'\"", x: 12 },
  ]);
  const ids = (found: StoredDocument[]) => found.map(({ _id }) => _id);
  // Null finds a stored null and a missing field alike, as both read as NULL.
  expect(ids(await store.wherePropertyEquals("key,u", null))).toEqual(["b", "c'\""]);
  expect(await store.get({ "key,u": 1, done: true })).toMatchObject({ _id: "a" });
  expect(ids(await store.bulkGet(["c'\"", "missing", "a"])).sort()).toEqual(["a", "c'\""]);
  expect(await store.bulkGet([])).toEqual([]);
  // Answers stand at the places of the questions: a repeated number is answered twice, and an
  // unknown one with null.
  expect(await store.bulkGetStringIdsFromNumberIds([5, 5, 7])).toEqual(["a", "a", null]);
  // A field name becomes part of the SQL text and cannot be bound like a value, so one with a
  // quote is refused.
  await expect(store.wherePropertyEquals("a') OR 1 --", 1)).rejects.toThrow("Not a field name for SQL");
});

test("a document that could not be read again is left out, and does no harm to others", async () => {
  const nested = (levels: number) => JSON.parse(`${"[".repeat(levels)}${"]".repeat(levels)}`);
  // 1100 levels are too deep to be stored and 600 are not, so "deep" gets no row from the start.
  const store = await storeWith([{ _id: "deep", a: nested(1100) }, { _id: "less", a: nested(600) }, { _id: "other" }]);
  await write(
    store,
    [
      { _id: "other", a: nested(1100) },
      { _id: "less", b: 1 },
    ],
    ["a"],
    ["b"],
  );
  // "other" keeps its earlier row without the refused change, while "less" receives b from the
  // same call.
  expect(await store.getOrderedFields(["b", "_id"])).toEqual([
    [null, "other"],
    [1, "less"],
  ]);
});

test("changed fields replace only themselves, whatever their value and name", async () => {
  const store = await storeWith([{ _id: "a", x: 1, kept: "k", list: [1], "odd' name": 1 }]);
  // The object must take the place of the old list, not merge with it. "kept" is neither here nor
  // among the changed fields, so it has to stay.
  const now = { _id: "a", x: 2, list: { b: false }, nothing: null, text: "é\u0000", gone: undefined };
  await write(store, [now], ["x", "list", "nothing", "text", "gone"]);
  expect(await store.findOne("a")).toEqual({ ...now, kept: "k", "odd' name": 1 });
  expect(await store.idsWithoutRow(["a", "b"])).toEqual(["b"]);
  // A name that cannot stand in SQL makes the row be written whole.
  await write(store, [{ _id: "a", "odd' name": 2 }], ["odd' name"]);
  // Writing whole drops what the new document lacks, here x, list and kept among others.
  expect(await store.findOne("a")).toEqual({ _id: "a", "odd' name": 2 });
});

test("statements of one text that stand together are prepared once, and large ones are sent apart", () => {
  const rows = (text: string, count: number, size = 1) =>
    Array.from({ length: count }, () => ({ text, values: ["x".repeat(size)] }));
  // Two a and one b are runs too short to prepare and share a usual batch of 3. Ten c become one
  // prepared batch. Ten d of a million characters each are split by size into two usual batches of
  // 5.
  const sizes = toBatches([...rows("a", 2), ...rows("b", 1), ...rows("c", 10), ...rows("d", 10, 1_000_000)]).map(
    (batch) => (batch.type === "usual" ? batch.values.length : `prepared ${batch.preparedValues.length}`),
  );
  expect(sizes).toEqual([3, "prepared 10", 5, 5]);
});

test("migrations run once and in order, and a failed one leaves nothing and is tried again", async () => {
  const client = clientOf("migrated");
  let isBroken = true;
  const migration = (id: number) => ({
    id,
    name: `m${id}`,
    // The table is created before the error is thrown, so t7 would be left behind if the
    // transaction were not rolled back.
    up: async (transaction: SqlClient) => {
      await transaction.run({ type: "usual", values: [{ text: `CREATE TABLE t${id} (a)`, values: [] }] });
      if (id === 7 && isBroken) throw new Error("broken");
    },
  });
  // In LIKE, "_" stands for exactly one character: t5 is counted, the migrations table is not.
  const state = async () => ({
    applied: (await server.query("migrated", "SELECT id FROM migrations")).map(({ id }) => id),
    tables: (await server.query("migrated", "SELECT name FROM sqlite_schema WHERE name LIKE 't_'")).length,
  });
  const onMigrationError = vi.fn();
  // Listed backwards, so that only sorting by id gives the right order.
  const migrations = [7, 6, 5].map(migration);
  // Applies 5 beforehand. Running it again would fail, because its CREATE TABLE does not allow for
  // an existing table.
  await runMigrations(client, [migration(5)], { lockFn });
  await expect(runMigrations(client, migrations, { lockFn, onMigrationError })).rejects.toThrow("broken");
  // Leaves out the error itself. Migration 6 was committed before 7 failed, hence 5 and 6 as
  // applied.
  expect(onMigrationError.mock.lastCall?.slice(1)).toEqual([migrations[0], [5, 6]]);
  expect(await state()).toEqual({ applied: [5, 6], tables: 2 });
  isBroken = false;
  await runMigrations(client, migrations, { lockFn });
  expect(await state()).toEqual({ applied: [5, 6, 7], tables: 3 });
});

test("what is asked of large tables at every start is answered from indexes", async () => {
  const database = "indexed";
  await runMigrations(clientOf(database), localSchemaMigrations, { lockFn });
  const quanta = new SqliteCollectionStore("quanta", clientOf(database));
  const run = vi.spyOn(server, "run");
  await quanta.wherePropertyIsGreaterThan("y", 1, true, undefined, true);
  await quanta.wherePropertyIsGreaterThan("p", 1, false);
  await quanta.bulkGetFromNumberIds([1]);
  await quanta.wherePropertyEquals("rcrt", "td");
  await quanta.get({ singleton_key: "2026-12-26" });
  await quanta.bulkGet(["a"]);
  // Takes the statements as the store sent them, so the plans below belong to the real queries.
  const asked = run.mock.calls.map(([, batch]) => (batch.type === "usual" ? batch.values[0] : batch.query));
  run.mockRestore();
  for (const { text, values } of asked) {
    const plan = await server.query(database, `EXPLAIN QUERY PLAN ${text}`, ...values);
    // SQLite reports a walk through a table or a whole index as SCAN, and a lookup by key or range
    // as SEARCH.
    expect(plan.map(({ detail }) => detail).join(), text).not.toMatch(/SCAN quanta/);
  }
});
