/*
 * Takes removed Zibs through the trash, the restoring and the preview on a test server that all
 * tests share. Each test opens a model of its own, and nearly all keep to their own knowledge
 * base, so that one trash doesn't show up in another. The pattern is to create, remove, `flush`,
 * and then read: the trash is read from stored tables, so the flush has to come before the
 * reading. The modules under test are imported inside the tests, after `openModel`.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  // The models were opened on the server, so they close before it stops.
  await closeModels();
  await server.stop();
});

test("removed notes come back where they stood, with the removed notes above them, after a restart too", async () => {
  const first = await openModel(server);
  const create = (key: string, fields = {}) => first.createZib("userA", { key: [key], ...fields });
  const doc = await create("doc");
  const line = await create("line", { parent: doc._id });
  const below = await create("below", { parent: line._id });
  const linkTo = ({ _id }: { _id: string }) => ({ i: "m" as const, text: "there", qId: _id });
  const links = ["see ", linkTo(below), " and ", linkTo(doc)];
  // Both links have the text "there", so only their positions, 1 and 3, tell them apart when they
  // are brought back.
  const linking = await create("", { key: links });
  // Removed before its powerups took today's form.
  const lost = await create("lost", { parent: "nobody", v: 4, crt: { t: { s: { s: "Finished" } } } });
  // `below` goes first and alone; `line` goes later, along with `doc`. Restoring `below` therefore
  // has to climb through ancestors from another removal.
  await below.remove(RemoveReason.TEST);
  await doc.remove(RemoveReason.TEST);
  await lost.remove(RemoveReason.TEST);
  await (await create("merged")).remove(RemoveReason.MERGE_MERGED);
  await first.flush();

  // A second model on the same server stands for the restart: it knows only what was flushed.
  const model = await openModel(server);
  const { fetchTrashPage, isRestorable } = await import("./deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("./restoring.ts");
  const { deletedZib } = await fetchTrashPage("userA");
  const offered = deletedZib.filter((zib) => isRestorable(zib, "userA"));
  // `merged` is in the trash as well, but its reason is one of those that `isRestorable` refuses.
  // `line` was never removed by name and is offered all the same.
  expect(offered.map((zib) => zib.key![0]).sort()).toEqual(["below", "doc", "line", "lost"]);

  // `line` and `doc` are left out on purpose; they must come back as missing ancestors.
  const restored = await restoreDeletedZibs(
    offered.filter((zib) => zib._id === below._id || zib._id === lost._id),
    "userA",
  );
  const paths = await Promise.all(
    restored.map(async (zib) => (await zib.getAncestorsAsync()).map(({ key }) => key![0])),
  );
  expect(paths).toContainEqual(["doc", "line", "below"]);
  // The parent "nobody" is neither alive nor merged into anything, so `lost` ends up in the
  // document of the day.
  expect(paths).toContainEqual([expect.stringMatching(/^Restored from Trash on \d/), "lost"]);
  expect(restored.every((zib) => !zib.deletionReason)).toBe(true);
  // The link to `doc` returns too, although nobody chose `doc`, because the links are mended for
  // the widened list.
  expect((await model.getZibCollection("userA").findOneAsync(linking._id))?.key).toEqual(links);
  expect(restored.map((zib) => zib.getTodoStatus())).toContain("Finished");
  // What came back must also have left the trash; only the merged Zib remains there.
  expect((await fetchTrashPage("userA")).deletedZib.map((zib) => zib.key![0])).toEqual(["merged"]);
  await model.flush();
});

test("a line comes back with its drawing, once, and with what its parent and its references have become", async () => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashPage } = await import("./deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("./restoring.ts");
  const [survivor, merged] = [await createZib("userB", { key: ["a"] }), await createZib("userB", { key: ["b"] })];
  const gone = await createZib("userB", { key: ["gone"] });
  const key = [merged, gone].map(({ _id }) => ({ i: "q" as const, _id }));
  // The line depends on `merged` twice, as its parent and in its text, and on `gone` in its text
  // only.
  const line = await createZib("userB", { key, parent: merged._id });
  const strokes = Array.from({ length: 101 }, (_, i) => ({ _id: `s${i}`, type: "stroke" }));
  await line.setDrawingItems__RUNS_IN_WORKER__(strokes);
  await line.remove(RemoveReason.TEST);
  // The merge comes after the removal of the line, so the removed document still names `merged` in
  // both places.
  await survivor.merge(merged);
  await gone.remove(RemoveReason.TEST);
  await flush();

  const chosen = (await fetchTrashPage("userB")).deletedZib.filter(({ _id }) => _id === line._id);
  // Two calls at once stand for a double click. The second waits for the lock, finds the line
  // alive and answers an empty list.
  const [[restored], again] = await Promise.all([1, 2].map(() => restoreDeletedZibs(chosen, "userB")));
  expect([restored!.parent, again, merged.refind()]).toEqual([survivor._id, [], undefined]);
  // The "a" comes from the survivor, to which the reference was moved, and "gone" from the last
  // text of a Zib that is still removed.
  expect(restored!.getKeyAsString()).toBe("agone");
  // The strokes hang on a holder that was not in `chosen`, so this fails if the holders are not
  // fetched along.
  expect(await restored!.getAllAliveDrawingItems()).toHaveLength(101);
});

// The first row stays empty until the option returns and gets "open" in both cases. The second has
// chosen "yes" meanwhile: a single select keeps it, and a multi select takes "open" back at its
// old position 0, which reads "openyes".
test.each([
  [FieldType.SINGLE_SELECT, ["open", "yes"]],
  [FieldType.MULTI_SELECT, ["open", "openyes"]],
])("an option of a column comes back to the cells that had it (%s)", async (type, expected) => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashPage } = await import("./deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("./restoring.ts");
  const { removeOption } = await import("../tables/table_options.ts");
  const { richTextToString } = await import("../rich_text/plain_text.ts");
  const column = await createZib("userH", { key: ["answer"], field_type: type });
  await column.setIsSlot(true);
  const rows = [await createZib("userH"), await createZib("userH")];
  for (const row of rows) await row.setSlotValue(column._id, ["open"]);
  // Writing "open" into the cells has made the option a child of the column.
  const [option] = await column.childrenZibAsync();
  await removeOption(option!);
  expect(rows.map((row) => row.refind()!.getSlotValue(column._id))).toEqual([[], []]);
  // Only the second row gets a new choice, so one run covers both the free and the taken cell.
  await rows[1]!.setSlotValue(column._id, ["yes"]);
  await flush();
  const { deletedZib } = await fetchTrashPage("userH");
  await restoreDeletedZibs(
    deletedZib.filter(({ _id }) => _id === option!._id),
    "userH",
  );
  const chosen = (row: (typeof rows)[number]) => row.refind()!.getSlotValue(column._id);
  expect(rows.map((row) => richTextToString(chosen(row), { knowledgeBaseId: "userH" }))).toEqual(expected);
});

test("who brings back only a line doesn't give away the name of a private note that went with it", async () => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashPage } = await import("./deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("./restoring.ts");
  const { removeZibs } = await import("../removal/removal.ts");
  const { BuiltInPowerupCode } = await import("#client/records/builtin_powerups.ts");
  const diary = await createZib("userG", { key: ["diary"] });
  await diary.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  // `secret` has no powerup of its own. That it is private follows only from `diary`, which is
  // removed along with it.
  const secret = await createZib("userG", { key: ["secret"], parent: diary._id });
  const open = await createZib("userG", { key: ["open"] });
  const key = [secret, open].map(({ _id }) => ({ i: "q" as const, _id }));
  const line = await createZib("userG", { key });
  await removeZibs([line, diary, open], RemoveReason.TEST);
  await flush();
  const chosen = (await fetchTrashPage("userG")).deletedZib.filter(({ _id }) => _id === line._id);
  const [restored] = await restoreDeletedZibs(chosen, "userG");
  // The flag for `secret` is found by way of its removed parent. `open` went in the same removal
  // but has no private ancestor, so it gets the text alone.
  expect(restored!.key).toEqual([
    { ...key[0], textOfDeletedZib: ["secret"], wasPrivate: true },
    { ...key[1], textOfDeletedZib: ["open"] },
  ]);
});

test("the trash does not offer a merged note, also not after undo and redo", async () => {
  const { createZib, flush, undoHistory } = await openModel(server);
  const { fetchTrashPage, isRestorable } = await import("./deleted_zibs.ts");
  const [survivor, merged] = [await createZib("userF", { key: ["a"] }), await createZib("userF", { key: ["b"] })];
  await survivor.merge(merged);
  // Undo makes the merged Zib alive again, and redo removes it a second time. That removal must
  // carry a merge reason again, or the trash would offer it.
  await undoHistory.undo();
  expect(merged.refind()).toBeDefined();
  await undoHistory.redo();
  await flush();
  const { deletedZib } = await fetchTrashPage("userF");
  expect(deletedZib.map((zib) => [zib._id, isRestorable(zib, "userF")])).toEqual([[merged._id, false]]);
});

test("paging through a large removal meets each note once", async () => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashPages } = await import("./deleted_zibs.ts");
  const root = await createZib("userC");
  // With the root this makes 1101 removed Zibs, more than two pages of 500, and many of them can
  // share one time of removal.
  await Promise.all(Array.from({ length: 1100 }, () => createZib("userC", { parent: root._id })));
  await root.remove(RemoveReason.TEST, { skipLargeDeletionConfirmation: true });
  await flush();
  // `isEnough` sees only whole events. The pages of this removal are held back in `begun`, so the
  // reading goes on to the last page and `hasMore` is false.
  const { deletedZib, hasMore } = await fetchTrashPages("userC", undefined, (zibs) => zibs.length > 0);
  expect([deletedZib.length, new Set(deletedZib.map(({ _id }) => _id)).size, hasMore]).toEqual([1101, 1101, false]);
});

test("the trash can be asked for one note, or for what was deleted from a document", async () => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashPage } = await import("./deleted_zibs.ts");
  const { deletedWithin, trashScopeOf } = await import("./trash_events.ts");
  const doc = await createZib("userE");
  const shown = await createZib("userE", { parent: doc._id });
  const line = await createZib("userE", { parent: shown._id });
  const below = await createZib("userE", { parent: line._id });
  const other = await createZib("userE");
  // Only `line` and `other` are removed by name; `below` goes with `line`, while `doc` and `shown`
  // stay alive.
  for (const zib of [line, other]) await zib.remove(RemoveReason.TEST);
  await flush();
  const { deletedZib } = await fetchTrashPage("userE");
  const asked = async (id: string) => {
    const found = deletedWithin(deletedZib, await trashScopeOf(id, "userE"));
    return found.map(({ _id }) => _id).sort();
  };
  // `doc` finds the removed lines although the living `shown` stands between. `other` was removed
  // itself and finds just itself.
  expect([await asked(doc._id), await asked(other._id)]).toEqual([[line._id, below._id].sort(), [other._id]]);
});

test("the preview shows removed lines as they stood, and the knowledge base notices nothing", async () => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashPage } = await import("./deleted_zibs.ts");
  const { previewDeletedZibs } = await import("./preview.ts");
  const doc = await createZib("userD", { key: ["doc"] });
  const named = await createZib("userD", { key: ["named"] });
  const line = await createZib("userD", { key: ["see ", { i: "q", _id: named._id }], parent: doc._id });
  await createZib("userD", { key: ["below"], parent: line._id });
  await line.remove(RemoveReason.TEST);
  await flush();

  const { portal, close } = await previewDeletedZibs((await fetchTrashPage("userD")).deletedZib, "userD");
  const shown = await portal.descendantsInViewSortedAsync();
  // `named` was not removed and is no ancestor, so its name can be read only through the fallback
  // to the real collection.
  expect(shown.map((zib) => zib.getKeyAsString())).toEqual(["see named", "below"]);
  // The parent is a copy of the living `doc`, put into the preview so that the lines have their
  // place.
  expect(shown[0]!.parentZib()!.key).toEqual(["doc"]);
  close();
  // In the real knowledge base `doc` still has no children and the line is still gone.
  expect([doc.numChildren(), line.refind()]).toEqual([0, undefined]);
});

test("a value that was deleted stays in the trash when another one is written", async () => {
  const { createZib, flush } = await openModel(server);
  const { fetchTrashRestoreData } = await import("./deleted_zibs.ts");
  const [row, column] = [await createZib("userA", { key: ["row"] }), await createZib("userA", { key: ["column"] })];
  const removed = await row.getOrCreateSlotChildAsync(column._id);
  await removed.update({ value: ["old"] });
  await removed.remove(RemoveReason.TEST);
  await flush();
  // The new value gets an id of its own. Under the old id it would take the place of the removed
  // one.
  expect((await row.getOrCreateSlotChildAsync(column._id))._id).not.toBe(removed._id);
  await flush();
  // Asked for after the second flush, so that the new value is stored too and has had its chance
  // to disturb the old row.
  expect((await fetchTrashRestoreData("userA", [removed._id], false)).deletedZib).toMatchObject([{ value: ["old"] }]);
});
