/*
 * Runs the Zib model against a test server and checks what is stored, what undo and redo do, and
 * whether the tree stays whole under random actions. Each test gets a server of its own. Where a
 * restart matters, the first model is flushed and a second one opened on the same server. Changes
 * from another window are imitated by writes marked as coming from the server, or by writes kept
 * out of the undo history.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { provide } from "#libs/shared/service.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "./test_model.ts";
import type { ZibObject } from "./zib/zib_object.ts";

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  // Models are closed first, while the server that they work with is still running.
  await closeModels();
  await server.stop();
});

test("a cleared value stays cleared after a restart, and lookups by key find stored Zibs", async () => {
  const first = await openModel(server);
  const parent = await first.createZib("userA", { key: ["parent"] });
  const zib = await first.createZib("userA", { key: ["x"], value: ["back"] });
  await zib.setParent(parent);
  await zib.update({ value: undefined });
  expect(await first.findZibWithKey(["parent"], undefined, "userA")).toBe(parent);
  // The second model knows only what has reached the server, so open writes must be finished
  // before it starts.
  await first.flush();

  const second = await openModel(server);
  const again = await second.findZibWithKey(["parent"], undefined, "userA");
  const [child] = await again!.childrenZibAsync();
  // A cleared value may come back as null or be missing; both are turned into undefined for the
  // comparison.
  expect([again!._id, child!._id, child!.key, child!.value ?? undefined]).toEqual([
    parent._id,
    zib._id,
    ["x"],
    undefined,
  ]);
});

test("the portals that show a note are known before anybody opens their documents", async () => {
  const first = await openModel(server);
  const [home, line, elsewhere] = await Promise.all(
    ["home", "line", "elsewhere"].map((key) => first.createZib("userA", { key: [key] })),
  );
  await line!.setParent(home);
  // The line lives in another document, so making it visible here creates a portal to it.
  const portal = await elsewhere!.makeVisibleInDocumentOrCreatePortal(undefined, line, 0);
  await first.flush();

  const second = await openModel(server);
  const again = (await second.getZibCollection("userA").findOneAsync(line!._id))!;
  // The portals become known a little after the Zib itself, so the reactive answer is asked for
  // again until it is right.
  await expect
    .poll(() => again.documentsInBacklinkIndicatorAsyncReactive().map(({ zib }) => zib._id))
    .toEqual([elsewhere!._id]);
  expect((await again.directlyIncludedPortalsInAsync()).map(({ _id }) => _id)).toEqual([portal!._id]);
});

test("a note that nobody looks at any more can be found by its text later", async () => {
  const { createZib } = await openModel(server);
  const { keepDerivedFieldsUpToDate } = await import("./zib/derived_fields.ts");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  // Must run before the Zib is created, so that the creation already sets off the work on derived
  // fields.
  keepDerivedFieldsUpToDate();
  const zib = await createZib("userA", { key: ["x"] });
  await waitUntilFinishedAllConsumerJobs();
  // Reads the stored row by SQL, because a look at the model would not show whether the derived
  // text was written.
  const text = `SELECT doc ->> '${ZibFieldKeys.DUPLICATE_KEY_STRING}' AS found FROM quanta WHERE _id = ?`;
  expect(await zib.execQuery({ text, values: [zib._id] })).toEqual([{ found: ".x" }]);
});

test("two callers who want the same new Zib get one", async () => {
  const { createZib, asyncGetOrCreateZibWithKey } = await openModel(server);
  const parent = await createZib("userA");
  // Neither call waits for the other, so both could find that no such Zib exists yet.
  const twins = await Promise.all([1, 2].map(() => asyncGetOrCreateZibWithKey(["option"], parent._id, "userA")));
  expect(twins[0]._id).toBe(twins[1]._id);
  expect(parent.numChildren()).toBe(1);
});

test("one action is undone and redone at once, whatever it changed", async () => {
  const { createZib, getZibCollection, undoHistory, writeGuarantee } = await openModel(server);
  const parent = await createZib("userA", { key: ["parent"] });
  let childId = "";
  // The guarantee around the writes joins them into one step. The parent was created before it, as
  // a step of its own, and therefore survives the single undo.
  await writeGuarantee("action", async () => {
    const child = await createZib("userA", { key: ["child"] });
    childId = child._id;
    await child.setParent(parent);
    await parent.update({ key: ["changed"], type_parents: { t: { t: true } } });
  });
  await undoHistory.undo();
  // A field that was not set before the action comes back as null, not as undefined.
  expect([parent.key, parent.type_parents, parent.numChildren()]).toEqual([["parent"], null, 0]);
  expect(getZibCollection("userA").findOne(childId)).toBeUndefined();
  await undoHistory.redo();
  expect([parent.key, parent.childrenZibLazy()[0]?.key]).toEqual([["changed"], ["child"]]);
});

test("undo opens a ticked to-do that repeats on its former day, in one step, and leaves a day that was chosen since", async () => {
  const { createZib, undoHistory, writeGuarantee } = await openModel(server);
  const { makeZibATask, setTaskDueDate, setTaskRecurrence, taskOfZib } = await import("./todos/tasks.ts");
  const { unwrittenWork } = await import("#client/runtime/window/unwritten_work.ts");
  const zib = await createZib("userA", { key: ["water the plants"] });
  // Months count from zero, so 2 is March.
  const day = (number: number) => new Date(2097, 2, number);
  await makeZibATask(zib, { dueDate: { date: day(4) } });
  await setTaskRecurrence(zib, "Weekly", { unit: "WEEKLY", interval: 1, count: 5 });
  const state = () => [zib.getTodoStatus(), taskOfZib(zib).dueDate?.date, taskOfZib(zib).recurrenceRule?.count];
  // A step of its own before the tick. The last undo of this test must reach it, which shows that
  // ticking and moving the day took only one step.
  await zib.update({ key: ["water all plants"] });
  await zib.setTodoStatus("Finished");
  await unwrittenWork.write();
  // Ticking opens the to-do again a week later: day 4 becomes 11, and of 5 repetitions 4 are left.
  expect(state()).toEqual(["Unfinished", day(11), 4]);
  await undoHistory.undo();
  // Part of the undo is written after the call has returned, so the state is polled.
  await vi.waitFor(() => expect(state()).toEqual(["Unfinished", day(4), 5]));
  await undoHistory.redo();
  await unwrittenWork.write();
  expect(state()).toEqual(["Unfinished", day(11), 4]);
  // This write stays out of the history, like one from elsewhere. The next undo still brings the
  // count back to 5, but must keep day 20, because the day is no longer the one that the tick had
  // set.
  await writeGuarantee("elsewhere", { pauseUndoRedo: true }, () => setTaskDueDate(zib, { date: day(20) }));
  await undoHistory.undo();
  await vi.waitFor(() => expect(state()).toEqual(["Unfinished", day(20), 5]));
  await undoHistory.undo();
  expect(zib.key).toEqual(["water the plants"]);
});

test("an undo that fails half way is completed by the next one", async () => {
  const { createZib, getZibCollection, undoHistory, writeGuarantee } = await openModel(server);
  const zibs = await Promise.all(["a", "b"].map((key) => createZib("userA", { key: [key] })));
  // Both renames form one step, which can therefore fail between its two Zibs.
  await writeGuarantee("rename", () => Promise.all(zibs.map((zib) => zib.update({ key: ["new"] }))));
  vi.spyOn(console, "error").mockImplementation(() => {});
  // Only the next update fails; later ones reach the real method again.
  vi.spyOn(getZibCollection("userA"), "update").mockRejectedValueOnce(new TypeError("fault"));
  await undoHistory.undo();
  // This completes the failed step instead of going on to the one before. Otherwise the creation
  // of a Zib would be undone and its text could not be compared.
  await undoHistory.undo();
  expect(zibs.map(({ key }) => key)).toEqual([["a"], ["b"]]);
  await undoHistory.redo();
  expect(zibs.map(({ key }) => key)).toEqual([["new"], ["new"]]);
});

test("undo and redo leave what another window has written meanwhile", async () => {
  const { createZib, getZibCollection, undoHistory } = await openModel(server);
  const fromElsewhere = { fromServer: true };
  const line = await createZib("userA", { key: ["line"] });
  const made = await createZib("userA", { key: ["made"] });
  // Two fields change in one step, but the other window then overwrites only the text. Undo must
  // decide for each field: the tag goes, the newer text stays.
  await line.update({ key: ["changed"], type_parents: { t: { t: true } } });
  await getZibCollection("userA").update(line._id, { $set: { key: ["changed there"] } }, fromElsewhere);
  const below = await getZibCollection("userA").insert({ key: ["below"], parent: made._id }, fromElsewhere);
  const state = () => [line.key, line.type_parents, made.childrenZibLazy()];
  await undoHistory.undo();
  expect(state()).toEqual([["changed there"], null, [below]]);
  // The step before is the creation of the second note. It has a child from the other window by
  // now, and removing it would take that child's parent away, so nothing changes.
  await undoHistory.undo();
  expect(state()).toEqual([["changed there"], null, [below]]);
  // Two redos for the two undos. The tag returns, and the foreign text is still kept.
  await undoHistory.redo();
  await undoHistory.redo();
  expect(state()).toEqual([["changed there"], { t: { t: true } }, [below]]);
});

test("undo leaves a note that another window names by now, and a tag that it has given", async () => {
  const { createZib, getZibCollection, undoHistory, writeGuarantee } = await openModel(server);
  const fromElsewhere = { fromServer: true };
  const line = await createZib("userA", { key: ["call Anna"] });
  // One step creates a note, puts a reference to it into the line and tags the line with it.
  // Undoing it would normally remove the note again.
  const make = (name: string) =>
    writeGuarantee("insertReference", async () => {
      const named = await createZib("userA", { key: [name] });
      await line.update({ key: ["call ", { i: "q", _id: named._id }] });
      await line.addTypeParent(named);
      return named;
    });
  const collection = getZibCollection("userA");
  const made = [await make("Tom"), await make("Anna"), await make("friend")];
  const [, anna, friend] = made;
  // From here on another note refers to Anna, and the next one carries the tag friend. Nothing
  // outside the line uses Tom, so only Tom may vanish when the three steps are undone.
  await collection.insert({ key: ["lunch with ", { i: "q", _id: anna!._id }] }, fromElsewhere);
  const tim = await collection.insert({ key: ["Tim"], type_parents: { [friend!._id]: { t: true } } }, fromElsewhere);
  for (let i = 0; i < 3; i++) await undoHistory.undo();
  expect(made.map(({ _id }) => !!collection.findOne(_id))).toEqual([false, true, true]);
  // The line itself goes back through all three steps, although two of the notes stay.
  expect(line.getKeyAsString()).toBe("call Anna");

  await friend!.remove(RemoveReason.DeleteDocument);
  await undoHistory.undo();
  // Somebody leaves that document.
  await tim.update({ [ZibFieldKeys.DOC_UPDATED]: Date.now() }, { dontAddToUndoRedo: true });
  // The write just before touched only a time stamp, outside the history. It must not count as a
  // new use of the tag that would keep the removal from being redone.
  await undoHistory.redo();
  expect(collection.findOne(friend!._id)).toBeUndefined();
});

test("what is written apart is no step between one's own edits, and is taken back by itself", async () => {
  const { createZib, getZibCollection, undoHistory, writeGuarantee } = await openModel(server);
  const letter = await createZib("userA", { key: ["letter"] });
  const type = (text: string) => writeGuarantee("typing", { isUserEdit: true }, () => letter.update({ key: [text] }));
  await type("first words");
  await type("last words");
  // Leaves one step to redo, which the writes set apart below must not discard.
  await undoHistory.undo();
  const late = undoHistory.apart("late", async () => {
    const minutes = await createZib("userA", { key: ["Minutes"] });
    const lines = ["a", "b"].map((key) => () => createZib("userA", { key: [key], parent: minutes._id }));
    // The pauses spread the writes over time, so that they cannot pass for one burst.
    for (const write of lines) {
      await sleep(50);
      await write();
    }
    return minutes;
  });
  const { result: minutes, takeBack } = await late;
  // The redo brings back the typing and leaves the separate note with its two lines alone.
  await undoHistory.redo();
  expect([letter.key, minutes.numChildren()]).toEqual([["last words"], 2]);

  // Somebody who types on meanwhile has steps of their own.
  const meanwhile = undoHistory.apart("late", async () => {
    await sleep(50);
    return createZib("userA", { key: ["Agenda"] });
  });
  // Ten milliseconds fall within the pause of fifty, so the typing happens while the separate work
  // is still running.
  await sleep(10);
  await type("other words");
  const { result: agenda, takeBack: takeBackAgenda } = await meanwhile;
  // Takes back the typing that came in between, not the note that was finished after it.
  await undoHistory.undo();
  const isThere = ({ _id }: { _id: string }) => !!getZibCollection("userA").findOne(_id);
  expect([letter.key, isThere(agenda)]).toEqual([["last words"], true]);

  // A line that the separate work did not write. Taking that work back removes its own lines a and
  // b but keeps the note, which this line needs as its parent. The agenda has gained nothing and
  // goes.
  await getZibCollection("userA").insert({ key: ["by hand"], parent: minutes._id });
  await takeBackAgenda!();
  await takeBack!();
  expect([isThere(agenda), isThere(minutes), minutes.childrenZibLazy().map(({ key }) => key)]).toEqual([
    false,
    true,
    [["by hand"]],
  ]);
  // Where nothing was written there is nothing to take back, and callers must expect undefined.
  expect((await undoHistory.apart("nothing", () => {})).takeBack).toBeUndefined();
});

test("undo leaves a drawing on which strokes were drawn since, with what was made for it", async () => {
  const { createZib, getZibCollection, undoHistory, writeGuarantee } = await openModel(server);
  const [drawn] = await Promise.all(
    ["drawn", "empty"].map((_id) =>
      writeGuarantee("create", async () => {
        // The drawing and the whiteboard below it are created in one step, so undo has to keep or
        // remove them together.
        const drawing = await createZib("userA", { _id, key: [_id] });
        await createZib("userA", { _id: `${_id}'s`, key: ["whiteboard"], parent: _id });
        return drawing;
      }),
    ),
  );
  const stroke = { _id: "stroke", type: "squiggle" };
  // The stroke is no step of its own, so undo meets it only as a change to a drawing whose
  // creation it is about to take back.
  await drawn!.update({ "drawing_items.stroke": { i: stroke } } as never, { dontAddToUndoRedo: true });
  // Four undos for two creations: going on past the end must not remove the drawing after all.
  for (let i = 0; i < 4; i++) await undoHistory.undo();
  const left = getZibCollection("userA").findAllNonReactive();
  expect(left.map(({ _id }) => _id).toSorted()).toEqual(["drawn", "drawn's"]);
  expect(drawn!.drawing_items?.stroke?.i).toEqual(stroke);
});

/** The same numbers for the same seed. */
function randomNumbers(seed: number) {
  let state = seed;
  return (below: number) => {
    // The product is kept to 32 bits and made unsigned, so the division gives a number from 0 up
    // to but not including 1. A state of 2 ** 31 with `below` 4 gives 2. The result stays under
    // `below`, except that 0 gives 0.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

test.each([1, 33, 110, 200])("whatever the user does, no note loses its parent (seed %i)", async (seed) => {
  for (const method of ["error", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  const { createZib, getZibCollection, undoHistory, flush } = await openModel(server);
  const { removeZibs } = await import("./removal/removal.ts");
  const { zibNavigation } = await import("./documents/needs.ts");
  provide(zibNavigation, { ...({} as ReturnType<typeof zibNavigation>), openSpecialPage: async () => true });
  const random = randomNumbers(seed);
  const collection = getZibCollection("userA");
  // Sorted by text, because ids can differ from run to run and the same seed should pick the same
  // notes.
  const live = () => collection.findAllNonReactive().toSorted((a, b) => (a.key![0]! < b.key![0]! ? -1 : 1));
  // Needs at least one live note. Two calls may return the same one, so actions are also tried
  // with a note as its own target.
  const any = () => live()[random(live().length)]!;
  for (let i = 0; i < 40; i++) {
    const zib = await createZib("userA", { key: [`n${i}`], value: [`v${i % 3}`] });
    // The first five notes stay at the top; the others get a random parent. Values repeat after
    // three notes, so merges meet both equal and different ones.
    if (i > 4) await zib.setParent(any());
  }
  const withTemplate = async (act: (template: ZibObject) => Promise<void>) => {
    const template = live().findLast((zib) => zib.hasPowerup(BuiltInPowerupCode.TagTemplate));
    if (template) await act(template);
  };
  // Functions and not promises: the notes are drawn when an action starts, from what is alive at
  // that moment. An offset such as random(5) - 2 runs from -2 to 2.
  const actions = [
    () => any().setParent(any(), random(4)),
    () => any().moveZibs([any()._id, any()._id], any(), random(4)),
    () => any().shiftZibsRelative([any()._id], random(5) - 2),
    () => any().outdentZib([any()._id], { followingGoAlong: random(2) > 0 }),
    () => any().mergeAll([any(), any()], { askAboutValues: false }),
    () => any().addTypeParent(any()),
    () => any().removeTypeParent(any().typeParentZib()[0], false, true, true),
    () => any().togglePowerup(["t", "o", "g", "y"][random(4)]!),
    () => any().remove(RemoveReason.TEST, { removeChildren: random(2) > 0 }),
    () => removeZibs([any(), any()], RemoveReason.TEST),
    () => any().setParentMove(any(), { sourcePortalId: any()._id, otherZibIds: [any()._id] }),
    () => createZib("userA", { key: [`m${random(1000)}`] }),
    () => any().createTemplateForTag(),
    () => withTemplate((template) => any().setTemplate(template, random(3) > 0, { dontShowEmptyWarning: true })),
    () => withTemplate((template) => any().cloneTemplate(template)),
    () => any().deleteColumn(),
    () => any().mergeAndSetAlias(any(), { askAboutValues: false }),
    () => any().mergeWithConceptsWithMatchingKey([any()], { askAboutValues: false }),
    () => any().duplicateSubtreeFromThisInto(any(), { dontAddChildren: (zib) => zib.numDescendants() > 5 }),
  ];
  for (let i = 0; i < 150; i++) {
    // Now and then two things happen at the same time.
    const count = random(5) === 0 ? 2 : 1;
    // Both actions start before either is awaited, so their writes can interleave.
    await Promise.all(Array.from({ length: count }, () => actions[random(actions.length)]!()));
    if (random(5) === 0) await undoHistory.undo();
    if (random(9) === 0) await undoHistory.redo();
    // Removals and merges use up notes. Below eight, ten new ones are added, so that `any` has
    // something to choose from.
    if (live().length < 8) for (let n = 0; n < 10; n++) await createZib("userA", { key: [`k${i}.${n}`] });
    // Parents that form a circle are out of sight too.
    const lost = live().filter((zib) => zib.getAncestors()[0]!.parent);
    // The topmost ancestor should have no parent. If it still names one, that parent is gone or
    // the chain runs in a circle. The round is part of the comparison so that a failure tells when
    // it happened.
    expect([i, lost.map((zib) => zib.key)]).toEqual([i, []]);
  }
  await flush();
  // Asks the stored rows the same question, once everything is flushed. A note without a parent
  // gives NULL, for which NOT IN is not true, so notes at the top are not reported.
  const orphans = `SELECT _id FROM quanta WHERE doc ->> '${ZibFieldKeys.PARENT}' NOT IN (SELECT _id FROM quanta)`;
  expect(await any().execQuery({ text: orphans, values: [] })).toEqual([]);
});
