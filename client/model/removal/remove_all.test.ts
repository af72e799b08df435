/*
 * Runs deleteAllZib for one of two knowledge bases on a test server and compares what is left with
 * what the trash holds. The flush before the deletion settles the written notes, the one after it
 * settles the removal, and only then are both sides read.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";
import { parseDayText } from "../todos/calendar_days.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("all notes of one knowledge base go to its trash: what powerups need stays, and so do other knowledge bases", async () => {
  const { flush, getZibCollection } = await openModel(server);
  const { getOrCreateDailyDocument } = await import("../daily/daily_documents.ts");
  const { writeOutline } = await import("../zib/test_zibs.ts");
  const { deleteAllZib } = await import("./remove_all.ts");
  const { fetchTrashPages } = await import("../trash/deleted_zibs.ts");
  await writeOutline("userA", "kept\n  below");
  await writeOutline("userB", "document\n  line\n    child\nloose");
  const day = await getOrCreateDailyDocument(parseDayText("2026-03-09")!, "userB");
  await flush();

  await deleteAllZib("userB");
  await flush();
  const left = (owner: string) => getZibCollection(owner).findAllNonReactive();
  expect(left("userB").map((zib) => zib.isPowerup())).not.toContain(false);
  // An empty list would pass the check above as well, so this one makes sure that powerup Zibs are
  // really left.
  expect(left("userB")).not.toEqual([]);
  expect(left("userA").map(({ _id }) => _id)).toEqual(expect.arrayContaining(["kept", "below"]));
  const { deletedZib } = await fetchTrashPages("userB", undefined, () => true);
  // Only notes without an ordinary parent are handed to removeZibs: "document" is, while "line"
  // and "child" follow it.
  expect(deletedZib.map(({ _id }) => _id).sort()).toEqual(["child", day!._id, "document", "line", "loose"].sort());
});
