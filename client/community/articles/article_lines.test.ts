/*
 * Checks what linesToTake makes of tables in a shared document: a plain table stays one line with
 * its texts, while one with cards or with lines below its rows comes as ordinary lines. Each test
 * opens a model on the shared server and builds its table there.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("lines behind a table are known by their own sources", async () => {
  const { createZib } = await openModel(server);
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const { linesToTake } = await import("./article_lines.ts");
  const parent = await createZib("userA", { key: ["Organs"] });
  const table = await createBlankTable(parent, 0, true);
  const line = await createZib("userA", { key: ["Heart"] });
  const { lines, sourceIds } = await linesToTake("userA", [table, line]);
  // Two lines but one source, as a table has none. Sources therefore cannot be matched to lines by
  // position alone.
  expect([lines.length, sourceIds]).toEqual([2, [line._id]]);
});

test.each([
  ["with cards", true, false],
  ["with lines below a row", false, true],
  ["of texts alone", false, false],
])("a table %s comes as what is taken over with nothing lost", async (_, hasCards, hasLine) => {
  const { createZib, getZibCollection } = await openModel(server);
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const { getTableData, loadTableData, rowsOfTable } = await import("#client/model/tables/table_data.ts");
  const { linesToTake } = await import("./article_lines.ts");
  const table = await createBlankTable(await createZib("userA", { key: ["Tests"] }), 0, true);
  await loadTableData(table);
  // The first column is skipped; the second gets the value and, in one case, the cards.
  const [, column] = getTableData(table)!.columns;
  const [row] = await getZibCollection("userA").findManyAsync(rowsOfTable(table));
  await row!.update({ key: ["t-test"] });
  await row!.setSlotValue(column!._id, ["compares two means"]);
  if (hasCards) await column!.setColumnGenerateCardsDirection("both");
  if (hasLine) await createChildZib(row!, { key: ["of one group or two"] });
  const { lines } = await linesToTake("userA", [table]);
  const texts = lines.map(({ key, kind, children }) => [key, kind?.table?.length, kind?.tags, children.length]);
  const isWhole = hasCards || hasLine;
  // As lines, the row "t-test" has its cell below it, and the written line as a second child in
  // that case. A plain table is a single line without a key.
  expect(texts).toEqual(isWhole ? [[["t-test"], undefined, [], hasLine ? 2 : 1]] : [[[], 3, undefined, 0]]);
  if (!isWhole) return;
  // The column has no name, so the cell is asked by the row's key.
  const value = lines[0]!.children.find((line) => line.value)!;
  expect([value.key, value.value, value.kind?.direction]).toEqual([
    ["t-test"],
    ["compares two means"],
    hasCards ? "both" : "none",
  ]);
});
