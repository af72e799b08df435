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
  expect([lines.length, sourceIds]).toEqual([2, [line._id]]);
});
