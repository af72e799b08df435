/*
 * Plays through how notes with a lost, removed or circular parent are parked and sent home again.
 * Each test uses a knowledge base of its own on the shared server, so the counts of one do not
 * disturb another. The check is mostly run twice: the second run shows that parked notes are left
 * in peace, or go home.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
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

test("notes whose parents are lost can be found again, and go home when those come back", async () => {
  const { createZib, getZibCollection } = await openModel(server);
  const { checkOrphansInBackground } = await import("./orphans.ts");
  const create = (key: string, parent: string) => createZib("userA", { key: [key], parent });
  const [a, b, c] = [await create("a", "lost1"), await create("b", "lost1"), await create("c", "lost2")];
  expect((await checkOrphansInBackground("userA")).count).toBe(3);
  // Both name "lost1", so they share one placeholder.
  expect(a.parent).toBe(b.parent);
  const path = (await c.getAncestorsAsync()).map(({ key }) => key!.join(""));
  // The number comes from the children that the day's document already has: "lost1" took Parent 1,
  // so "lost2" gets Parent 2.
  expect(path).toEqual(["Orphan", expect.stringMatching(/^Orphans Discovered \w/), "Parent 2", "c"]);
  expect((await checkOrphansInBackground("userA")).count).toBe(0);

  const parent = await getZibCollection("userA").insert({ _id: "lost1", key: ["found"] });
  // The count covers newly parked notes only. Both were sent home before the search for orphans
  // began, hence zero.
  expect((await checkOrphansInBackground("userA")).count).toBe(0);
  expect(parent.childrenZibLazy()).toEqual([a, b]);
});

test("what was written into a private document that is gone by then stays private", async () => {
  const { createZib, flush } = await openModel(server);
  const { checkOrphansInBackground } = await import("./orphans.ts");
  const { RemoveReason } = await import("#client/records/remove_reason.ts");
  const [diary, open] = [await createZib("userD", { key: ["diary"] }), await createZib("userD", { key: ["open"] })];
  await diary.setIsPrivate(true);
  const page = await createZib("userD", { parent: diary._id });
  for (const zib of [diary, open]) await zib.remove(RemoveReason.TEST);
  await flush();
  const written = [page, open].map(({ _id }) => createZib("userD", { key: ["line"], parent: _id }));
  expect((await checkOrphansInBackground("userD")).count).toBe(2);
  // Only the diary was marked, not the page below it. The privacy of the page has to be worked out
  // from the trash and passed on to the placeholder.
  const arePrivate = (await Promise.all(written)).map((line) => line.getHasAncestorWithPrivatePowerup());
  expect(arePrivate).toEqual([true, false]);
});

test("notes that two devices have put below each other come into sight again", async () => {
  const { createZib, getZibCollection } = await openModel(server);
  const { checkOrphansInBackground } = await import("./orphans.ts");
  const [a, b, c] = await Promise.all(["a", "b", "c"].map((key) => createZib("userB", { key: [key] })));
  for (const [zib, parent] of [
    [a, b],
    [b, a],
    [c, a],
  ]) {
    await getZibCollection("userB").update(zib!._id, { $set: { parent: parent!._id } });
  }
  // Each suspect is looked at again after the moves before it. If a is parked first, b hangs below
  // a and c below a, and neither is an orphan any longer.
  expect((await checkOrphansInBackground("userB")).count).toBe(1);
  expect([a, b, c].map((zib) => zib!.getTopLevelAncestorZib().key)).toEqual([["Orphan"], ["Orphan"], ["Orphan"]]);
  // The lost parent of the parked note exists all along, but stands below it. Going home would
  // close the circle again, so it stays parked.
  expect((await checkOrphansInBackground("userB")).count).toBe(0);
});

test("the recovery asks first, and leaves alone what the user has put elsewhere", async () => {
  const { createZib, getZibCollection } = await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { questions } = await import("../card_settings/needs.ts");
  const { checkOrphansInBackground } = await import("./orphans.ts");
  const { recoverOrphansWhoseParentReturned } = await import("./repair_tools.ts");
  const [parked, moved] = [await createZib("userC", { parent: "lost" }), await createZib("userC", { parent: "lost" })];
  await checkOrphansInBackground("userC");
  // Recovery walks only through the Orphan document, so a note taken out of it is not found,
  // though its old parent returns.
  await moved.setParent(undefined);
  await getZibCollection("userC").insert({ _id: "lost", key: [] });

  await recoverOrphansWhoseParentReturned("userC");
  expect(parked.parent).not.toBe("lost");
  provide(questions, { confirm: async () => true });
  await recoverOrphansWhoseParentReturned("userC");
  // A cleared field may read as null or undefined, and both count.
  expect([parked.parent, parked.missing_parent_id ?? undefined, moved.parent]).toEqual(["lost", undefined, null]);
});
