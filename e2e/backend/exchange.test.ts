import { afterAll, beforeAll, expect, test } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openDevice } from "./device.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let servers: TestServer[];
beforeAll(async () => {
  backend = await TestBackend.start();
  servers = [await TestServer.start(), await TestServer.start()];
});
afterAll(async () => {
  await backend?.stop();
  for (const server of servers ?? []) await server.stop();
});

/** What both devices must have in common. */
async function rows(server: TestServer, table: string): Promise<StoredDocument[]> {
  const stored = await server.query("kessaro-userA", `SELECT doc FROM ${table} ORDER BY _id`);
  const ownFields = new Set(["x", "y", "o", "p", "z"]);
  return stored.map(({ doc }) => JSON.parse(doc as string, (key, value) => (ownFields.has(key) ? undefined : value)));
}

test("what one device writes arrives at the other, and edits of both stay", async () => {
  const [here, there] = [await openDevice(servers[0], backend), await openDevice(servers[1], backend)];
  const [mine, theirs] = [here.notes("both"), there.notes("both")];
  await mine.insert({ _id: "a", title: "one", parent: "p" });
  await mine.insert({ _id: "gone", title: "two" });
  await here.sync.syncAll("test");
  await there.sync.syncAll("test");
  expect(await theirs.findOneAsync("a")).toMatchObject({ title: "one", parent: "p" });

  await mine.update("a", { $set: { title: "changed" } });
  await mine.remove("gone");
  await theirs.update("a", { $set: { parent: "q" } });
  await theirs.insert({ _id: "b", title: "three" });
  for (const device of [here, there, here]) await device.sync.syncAll("test");
  const expected = [
    { _id: "a", title: "changed", parent: "q" },
    { _id: "b", title: "three" },
  ];
  expect(await rows(servers[0], "both")).toMatchObject(expected);
  expect(await rows(servers[1], "both")).toEqual(await rows(servers[0], "both"));
});
