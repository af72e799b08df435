import { afterAll, beforeAll, expect, test } from "vitest";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("removed notes come back where they stood, with the removed notes above them, after a restart too", async () => {
  const first = await openModel(server);
  const create = (key: string, fields = {}) => first.createZib("userA", { key: [key], ...fields });
  const doc = await create("doc");
  const line = await create("line", { parent: doc._id });
  const below = await create("below", { parent: line._id });
  // Removed before its powerups took today's form.
  const lost = await create("lost", { parent: "nobody", v: 4, crt: { t: { s: { s: "Finished" } } } });
  await below.remove(RemoveReason.TEST);
  await doc.remove(RemoveReason.TEST);
  await lost.remove(RemoveReason.TEST);
  await (await create("merged")).remove(RemoveReason.MERGE_MERGED);
  await first.flush();

  const model = await openModel(server);
  const { fetchTrashPage, groupByMinute, isRestorable } = await import("./deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("./restoring.ts");
  const { deletedZib } = await fetchTrashPage("userA");
  expect(groupByMinute(deletedZib)[0]!.zibs.length).toBeGreaterThan(0);
  const offered = deletedZib.filter((zib) => isRestorable(zib, "userA"));
  expect(offered.map((zib) => zib.key![0]).sort()).toEqual(["below", "doc", "line", "lost"]);

  const restored = await restoreDeletedZibs(
    offered.filter((zib) => zib._id === below._id || zib._id === lost._id),
    "userA",
  );
  const paths = await Promise.all(
    restored.map(async (zib) => (await zib.getAncestorsAsync()).map(({ key }) => key![0])),
  );
  expect(paths).toContainEqual(["doc", "line", "below"]);
  expect(paths).toContainEqual([expect.stringMatching(/^Restored from Trash on \d/), "lost"]);
  expect(restored.every((zib) => !zib.deletionReason)).toBe(true);
  expect(restored.map((zib) => zib.getTodoStatus())).toContain("Finished");
  expect((await fetchTrashPage("userA")).deletedZib.map((zib) => zib.key![0])).toEqual(["merged"]);
  await model.flush();
});
