/*
 * Calls the application's model from within its windows, through the globals of its console, and
 * compares the outcome with the rows in the database file. Notes are made with `create`, changed
 * with `page.evaluate`, and read back from the disk with `stored` and `row`. A change reaches the
 * disk some time after the call, so the tests poll for it or call `store` first. One application
 * and one database serve all tests, so each test needs ids of its own, and `page` must be read
 * anew after a `restart`.
 */
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Application } from "./application.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { untilNewDocument } from "./written_notes.ts";

/** What the application gives its console. */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;
/**
 * `q` answers at once and `qa` gives a promise. The tests use `qa` first in a window that may not
 * have read the note yet.
 */
declare const q: (id: string) => ZibObject;
declare const qa: (id: string) => Promise<ZibObject>;
declare const checkOrphan: (skipConfirmation: boolean) => Promise<void>;
declare const currentFocusedDocument: () => ZibObject | undefined;
declare const waitUntilChangesAreStored: (reason: string) => Promise<void>;
declare const UserDataStore: typeof import("#client/settings/user_data_store.ts").UserDataStore;

/**
 * Vitest polls for one second by default, which is short for work that passes through workers,
 * other windows and the disk.
 */
const patiently = { timeout: 60_000 };

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await readyWindow(0);
});
afterAll(() => application?.stop());

/**
 * The page can be there before its scripts have run, and a call of `Zib` or `q` would then throw.
 */
async function readyWindow(number: number): Promise<Page> {
  const window = await application.window(number);
  await window.waitForFunction(() => "Zib" in globalThis);
  return window;
}

/**
 * The old `page` belongs to the process that has ended, so it is replaced here for all that
 * follows.
 */
async function restart(): Promise<void> {
  await application.restart();
  page = await readyWindow(0);
}

/** By id: the parent, and further fields. */
function create(notes: Record<string, [parent?: string, fields?: object]>): Promise<unknown> {
  return page.evaluate(async (notes) => {
    // The key is the id, so `card: ["deck", { value: ["back"] }]` becomes a note “card” below
    // “deck” with “back” as its value. `fields` is spread last and can replace the defaults, as
    // `v: 4` does in the test of old notes.
    const inserts = Object.entries(notes).map(([_id, [parent, fields]]) =>
      Zib("CURRENT_KNOWLEDGE_BASE").insert({ _id, v: 5, key: [_id], createdAt: Date.now(), parent, ...fields }),
    );
    await Promise.all(inserts);
  }, notes);
}

function stored(sql: string): any[] {
  return storedColumn(path.join(notesFolderIn(application.homeFolder), "kessaro.db"), sql);
}

const store = () => page.evaluate(() => waitUntilChangesAreStored("test"));
/**
 * Null when there is no such row, so a test can poll for a note to appear or to vanish.
 */
const row = (id: string) => JSON.parse(stored(`SELECT doc FROM quanta WHERE _id = '${id}'`)[0] ?? "null");

test("a note that one window holds follows what another one writes, and so do the instances of a tag", async () => {
  await create({ tag: [], note: [undefined, { value: ["back"] }] });
  await expect.poll(() => row("note"), patiently).not.toBeNull();
  await application.openWindow();
  const other = await readyWindow(1);
  // The handle keeps these two objects alive in the other window. `seen` asks the same objects
  // each time, so it shows that they are updated, not that a new read gives new values.
  const held = await other.evaluateHandle(async () => ({ note: await qa("note"), tag: await qa("tag") }));
  const seen = () => held.evaluate(({ note, tag }) => [note.key, tag.typeChildrenZibIdsAsyncReactive()]);

  await page.evaluate(async () => {
    await q("note").update({ key: ["x"], value: undefined });
    await q("note").addTypeParent(q("tag"));
  });
  await expect.poll(seen, patiently).toEqual([["x"], ["note"]]);
  await expect.poll(() => row("note").type_parents, patiently).toEqual({ tag: { t: true, ",u": expect.any(Number) } });
  // The names are joined so that a field with “lazy_cache” anywhere in its name is caught.
  expect(Object.keys(row("note")).join()).not.toContain("lazy_cache");

  await page.evaluate(() => q("note").removeTypeParent(q("tag")));
  await expect.poll(seen, patiently).toEqual([["x"], []]);
  // The entry of the removed tag stays in the row, with `t` set to false.
  await expect.poll(() => row("note").type_parents.tag.t, patiently).toBe(false);
  expect(row("note").value ?? null).toBeNull();
  await other.close();
});

test("the model rewrites a line that no outline has shown", async () => {
  await create({ question: [undefined, { value: ["answer"] }], item: ["question"] });
  await page.evaluate(() => q("item").setIsCardItem(true));
  // “question” had its answer in `value` and “item” as a child. Once “item” is a card, the answer
  // must have become a child as well, and `value` must be empty.
  const items = () => stored("SELECT doc ->> '$.key[0]' FROM quanta WHERE doc ->> 'parent' = 'question'").sort();
  await expect.poll(items, patiently).toEqual(["answer", "item"]);
  expect(row("question").value ?? null).toBeNull();
});

test("the heavy worker counts a deck, and counting again leaves its row as it is", async () => {
  await create({ deck: [], card: ["deck", { value: ["back"] }] });
  await page.evaluate(() => q("deck").setDeckStatus("Active"));
  const count = () => page.evaluate(() => q("deck").countOfActiveAndDueCardsRecomputeAndCache());
  await expect.poll(count, patiently).toMatchObject({ activeCardsCount: 1, dueCardsCount: 1 });
  await expect.poll(() => row("deck"), patiently).toMatchObject({ cards_in_queue_in_deck: 1, dup_key: ".deck" });
  // Taken only after the counts have arrived in the row, so that the second count has nothing left
  // to change.
  const before = row("deck");
  await count();
  expect(await page.evaluate(() => q("deck").deckNextPracticeTime())).toBeTypeOf("number");
  expect(row("deck")).toEqual(before);
});

test("a merge that is killed on its way has happened whole or not at all", async () => {
  const lines = Array.from({ length: 300 }, (_, i) => [`line${i}`, ["from"]]);
  await create({ to: [], from: [], ...Object.fromEntries(lines) });
  const childrenOf = (id: string) => stored(`SELECT count(*) FROM quanta WHERE doc ->> 'parent' = '${id}'`)[0];
  // All lines must be on the disk before the merge begins, since the end of the test compares with
  // what a restart reads from there.
  await expect.poll(() => childrenOf("from"), patiently).toBe(300);
  // The lines have moved when the merge comes to remove their parent, which never ends here.
  await page.evaluate(
    () =>
      new Promise<void>((halfDone, fail) => {
        Object.getPrototypeOf(q("from")).remove = () => new Promise(() => halfDone());
        // The promise of `evaluate` is fulfilled by the `remove` above. A merge that ends, or
        // throws, rejects it and fails the test.
        q("to")
          .merge(q("from"))
          .then((happened) => fail(new Error(`The merge has ended: ${happened}`)), fail);
      }),
  );
  // In the window all 300 lines have moved. After the restart they are back below “from”, so no
  // part of the unfinished merge was stored.
  expect(await page.evaluate(() => q("to").numChildren())).toBe(300);
  await restart();
  const state = await page.evaluate(async () => [(await qa("from")).numChildren(), (await qa("to")).numChildren()]);
  expect(state).toEqual([300, 0]);
});

test("hundreds of lines that no window has read go with their cards, leave their names, and come back as they were", async () => {
  // Two levels: big0 to big299 lie below “big”, and big300 to big599 below “big0”. With “big”
  // itself that makes 601 notes, and the 600 that have a value get a card each.
  const lines = Array.from({ length: 600 }, (_, i) => [`big${i}`, [i < 300 ? "big" : "big0", { value: ["back"] }]]);
  await create({ big: [], ...Object.fromEntries(lines), named: [undefined, { key: [{ i: "q", _id: "big7" }] }] });
  // Notes are matched by their own id, cards by the id of their note. “named” does not match and
  // stays out of the counts.
  const ofBig = "WHERE _id LIKE 'big%' OR doc ->> 'zibId' LIKE 'big%'";
  const count = (table: string) => stored(`SELECT count(*) FROM ${table} ${ofBig}`)[0];
  const counts = () => ["quanta", "cards", "deleted_quanta", "deleted_cards"].map(count);
  await expect.poll(counts, patiently).toEqual([601, 600, 0, 0]);
  // `dup_key` is filled in after the insert. Were a row still without it when `before` is taken,
  // the comparison after the undo could fail.
  const unfinished = "SELECT count(*) FROM quanta WHERE _id LIKE 'big%' AND doc ->> 'dup_key' IS NULL";
  await expect.poll(() => stored(unfinished), patiently).toEqual([0]);
  // The new process has not read any of these lines, which is what the test is about.
  await restart();
  // Numbers and times are new when something comes back.
  const withoutTimes = (doc: string) =>
    Object.fromEntries(Object.entries(JSON.parse(doc)).filter(([field]) => !/^[mopuxy]$|,u$/.test(field)));
  // Ordered by id, so that the lists before and after can be compared entry by entry, without the
  // fields that `withoutTimes` drops.
  const rows = () =>
    ["quanta", "cards"].map((table) => stored(`SELECT doc FROM ${table} ${ofBig} ORDER BY _id`).map(withoutTimes));
  const before = rows();
  await application.openWindow();
  const other = await readyWindow(1);
  const seenByOther = () =>
    other.evaluate(async () => [(await qa("big7"))?.value, (await qa("big")) && q("big").numDescendants()]);
  expect(await seenByOther()).toEqual([["back"], 600]);

  // The key for undo needs an outline that has the caret.
  await page.keyboard.press("Control+n");
  await untilNewDocument(page);
  await page.evaluate(async () => (await qa("big")).remove("test", { skipLargeDeletionConfirmation: true }));
  expect(await page.evaluate(async () => [await qa("big"), await qa("big599")])).toEqual([undefined, undefined]);
  // The rows have moved to the tables of deleted ones, where the undo below finds them: 601 notes
  // and 600 cards.
  await expect.poll(counts, patiently).toEqual([0, 0, 601, 600]);
  await expect.poll(seenByOther, patiently).toEqual([undefined, undefined]);
  // The reference to big7 now carries the text of its parent and its own, as the note can no
  // longer be looked up.
  expect(row("named").key[0].textOfDeletedZib).toEqual(["big", " | ", "big7"]);
  expect(
    stored("SELECT DISTINCT doc ->> 'deletionReason' FROM deleted_quanta WHERE _id LIKE 'big%' ORDER BY 1"),
  ).toEqual(["test", "test--recurse2"]);

  await page.keyboard.press("Control+z");
  await expect.poll(counts, patiently).toEqual([601, 600, 0, 0]);
  // Equal counts would not do: each note and card must have its former content.
  await expect.poll(rows, patiently).toEqual(before);
  await expect.poll(seenByOther, patiently).toEqual([["back"], 600]);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(counts, patiently).toEqual([0, 0, 601, 600]);
  await other.close();
});

test("the heavy worker spreads a drawing over its holders, and a window empties their trash", async () => {
  await create({ sketch: [] });
  const strokes = Array.from({ length: 250 }, (_, i) => ({ _id: `s${i}`, type: "stroke" }));
  const save = (items: typeof strokes) =>
    page.evaluate((items) => q("sketch").setDrawingItems__RUNS_IN_WORKER__(items), items);
  await save(strokes);
  // Counts the items in the row of the sketch and in those of its children. The 250 strokes must
  // lie in three rows, as 50, 100 and 100.
  const counts = `SELECT (SELECT count(*) FROM json_each(doc, '$.drawing_items')) AS count FROM quanta
    WHERE 'sketch' IN (_id, doc ->> 'parent') ORDER BY count`;
  await expect.poll(() => stored(counts)).toEqual([50, 100, 100]);
  // All strokes but s0, which is thereby deleted. Once the trash is cleared its entry remains,
  // with null in `i`.
  await save(strokes.slice(1));
  await page.evaluate(() => q("sketch").clearDrawingTrash());
  await expect.poll(() => row("sketch").drawing_items.s0.i).toBeNull();
});

test("a line is opened within its document, until it has ten lines below it", async () => {
  // `below("nine", 9)` gives nine0 to nine8, each with “nine” as its parent.
  const below = (parent: string, count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, i) => [`${parent}${i}`, [parent] as [string]]));
  await create({ book: [], nine: ["book"], ten: ["book"], ...below("nine", 9), ...below("ten", 10) });
  await page.evaluate(() => q("book").setIsDocument(true));
  await page.evaluate(() => q("nine").goToZib());
  // The typed character goes to whatever has the focus, so the line must have it first.
  await page.locator(".outline-text:focus").waitFor();
  await page.keyboard.type("!");
  await expect.poll(() => row("nine")?.key).toEqual(["nine!"]);
  const opened = () => page.evaluate(() => currentFocusedDocument()?._id);
  // With nine lines below it, “nine” is shown within “book”. “ten” has one more and is opened as a
  // document itself.
  expect(await opened()).toBe("book");
  await page.evaluate(() => q("ten").goToZib());
  await expect.poll(opened).toBe("ten");
});

test("a merge that the user gives up, or that is refused, writes nothing", async () => {
  await create({ twins: [], left: ["twins", { value: ["a"] }], right: ["twins", { value: ["b"] }] });
  const rows = () => stored("SELECT doc FROM quanta WHERE 'twins' IN (_id, doc ->> 'parent') ORDER BY _id");
  // Waits until all three rows have their `dup_key`, as a later write of it would look like a
  // change made by the merge.
  await expect.poll(() => rows().filter((doc) => doc.includes("dup_key"))).toHaveLength(3);
  const before = rows();
  const merge = (id: string) => page.evaluate(async (id) => void (await q("left").mergeAndSetAlias(q(id))), id);
  // Not awaited yet: the merge goes on only when its question is answered, so waiting here would
  // block the test.
  const givenUp = merge("right");
  await page.getByText("Which text stays?").waitFor();
  await page.keyboard.press("Escape");
  await givenUp;
  // “twins” is the parent of “left”, so this merge must be refused.
  await merge("twins");
  await page.getByText("Cannot merge a bullet with one of its descendants").waitFor();
  // Without this, equal rows could also mean that a change had not reached the disk yet.
  await store();
  expect(rows()).toEqual(before);
});

test("a start brings old notes and settings up to date, and leaves one Zib for the daily documents", async () => {
  const finished = { t: { s: { v: ["Finished"], s: "Finished" } } };
  // `v: 4` replaces the 5 that `create` gives, so the first two notes count as older ones.
  // “younger” and “older” share the same `rcrt` and differ in `createdAt`, which decides the one
  // that stays.
  await create({
    todos: [undefined, { v: 4, rcrt: "t" }],
    task: [undefined, { v: 4, type_parents: { todos: { t: true } }, crt: finished }],
    younger: [undefined, { rcrt: "d", createdAt: 2 }],
    older: [undefined, { rcrt: "d", createdAt: 1 }],
    day: ["younger"],
  });
  // Puts an answer in its old form, a bare number, and marks the migration as not run, so that the
  // next start does it again.
  await page.evaluate(async () => {
    await UserDataStore.mcqAnswers.set({ quiz: { 1: 2 } });
    await UserDataStore.hasRunGlobalMigrationUpToVersion(131).set(false);
  });
  // The restart reads from the disk, so all of the above must be stored first.
  await store();
  await restart();
  await page.waitForFunction(() => UserDataStore.hasRunGlobalMigrationUpToVersion(131).get());
  expect(await page.evaluate(async () => [(await qa("task")).getTodoStatus(), UserDataStore.mcqAnswers.get()])).toEqual(
    ["Finished", { quiz: { 1: { answerIndex: 2, timeTaken: 0, flaggedForReview: false } } }],
  );
  // “younger” is gone, and its child “day” now hangs below “older”, the one created first.
  await expect.poll(() => [row("younger"), row("day").parent]).toEqual([null, "older"]);
});

test("the check for orphans shows the user where they are now", async () => {
  // Three notes that name two parents, neither of which exists.
  await create({ one: ["lost"], two: ["lost"], three: ["lost too"] });
  await page.evaluate(() => checkOrphan(true));
  await page.getByText("Found 3 orphans").waitFor();
  await page.getByText("Parent 2").first().waitFor();
  expect(application.pageErrors).toEqual([]);
});
