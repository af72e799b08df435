/*
 * Checks what an outline does when writes to its collection throw, hang or wait for a lookup that
 * never comes. open builds a small document, puts spies over the collection's insert and update,
 * and returns helpers that read the stored lines and the shown lines separately. Tests switch
 * faults on and off or queue their own work, then advance fake timers so that delayed writes and
 * retries run. The order matters: a fault must be set before the clock moves past the write it
 * should hit.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
// They load right behind the first screen, and in real time.
import "#client/model/zib/seldom_methods.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { failures } from "#client/runtime/needs.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { provide } from "#libs/shared/service.ts";
import { notices } from "../../line/needs.ts";
import { unsavedTexts } from "../../line/unsaved_texts.ts";
import { HierarchyEditorTreeController } from "../controller.ts";
import { getZibNotes, provideLineTexts } from "./zib_notes.ts";

const warn = vi.fn();
const report = vi.fn();
beforeEach(() => {
  // Comes before open, so that timers the outline starts belong to the fake clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.clearAllMocks();
  onTestFinished(provide(failures, { report }));
  onTestFinished(provide(notices, { info() {}, warn }));
});

/** Writes to the collection fail as long as `isBroken` says so. */
async function open(text: string) {
  // Indents each given line by two spaces, which puts it below "doc": "one\ntwo" becomes two
  // children.
  const { owner } = (await openOutline(`doc\n${text.replace(/^/gm, "  ")}`))("doc");
  provideLineTexts();
  const collection = getZibCollection(owner);
  // The spies look up isIn on this object at each call, so a test can replace it after the outline
  // is open.
  const fault = { isIn: (_method: "insert" | "update", _id: string): boolean => false };
  // Taken before spying, since the spies call these originals. Detached from the collection they
  // lose their `this`, hence the call(collection, …) below.
  const { insert, update } = collection;
  vi.spyOn(collection, "insert").mockImplementation(async (document, options) => {
    if (fault.isIn("insert", String(document._id))) throw new TypeError("fault");
    return insert.call(collection, document, options);
  });
  vi.spyOn(collection, "update").mockImplementation(async (id, ...rest) => {
    if (fault.isIn("update", id)) throw new TypeError("fault");
    await update.call(collection, id, ...rest);
  });
  const notes = getZibNotes(owner);
  const focusId = [{ type: FocusContext.HierarchyEditorTree }];
  const outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId });
  await outline.open();
  await outline.grower.whenDone();
  const stored = (id = "doc"): unknown[] => notes.shownChildren(id, "doc").map((child) => notes.text(child).key[0]);
  // The first node is the root document, which stored() does not list either, so the two results
  // can be compared directly.
  const shown = () => outline.nodesAsList.slice(1).map(({ zibId }) => outline.texts.textOf(zibId).key[0]);
  // Replaces the whole text of the focused line instead of appending to it.
  const type = (text: string) => {
    const { node } = outline.focus;
    outline.texts.edit(node!.zibId, [text]);
    outline.focus.focusOn(node!);
  };
  outline.focus.focusOn(outline.nodesAsList[1]);
  return { outline, fault, stored, shown, type };
}

test("a line that cannot be written holds up nothing else, is told of, and is written when that works again", async () => {
  const { outline, fault, stored, type } = await open("one\ntwo");
  // Ids equal the texts in these outlines, so this breaks updates of the first line only. The new
  // lines have other ids and get through.
  fault.isIn = (_, id) => id === "one";
  type("one!");
  outline.onPressedEnter();
  type("new");
  outline.onPressedEnter();
  type("newer");
  await vi.advanceTimersByTimeAsync(5000);
  expect(stored()).toEqual(["one", "new", "newer", "two"]);
  expect(unsavedTexts()).toEqual([["one!"]]);
  fault.isIn = () => false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(stored()).toEqual(["one!", "new", "newer", "two"]);
  expect(unsavedTexts()).toEqual([]);
});

test("lines that could not be made are made later, in their places and with what was typed since", async () => {
  const { outline, fault, stored, shown, type } = await open("one\ntwo");
  // Updates keep working here. The new lines fail because their insert does.
  fault.isIn = (method) => method === "insert";
  for (const text of ["a", "b", "c"]) {
    outline.onPressedEnter();
    type(text);
  }
  await vi.advanceTimersByTimeAsync(5000);
  expect(shown()).toEqual(["one", "a", "b", "c", "two"]);
  expect(stored()).toEqual(["one", "two"]);
  expect(unsavedTexts()).toEqual([["a"], ["b"], ["c"]]);
  fault.isIn = () => false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(stored()).toEqual(shown());
  expect(unsavedTexts()).toEqual([]);
});

test("lines around one that cannot be made keep their places", async () => {
  const { outline, fault, stored, shown, type } = await open("one\ntwo");
  outline.onPressedEnter();
  // The new line has its id before it is stored, so the fault can aim at this one insert.
  const missingId = outline.focus.focusedZibId!;
  fault.isIn = (method, id) => method === "insert" && id === missingId;
  type("a");
  for (const text of ["b", "c"]) {
    outline.onPressedEnter();
    type(text);
  }
  const { addChild } = await import("../editing/special_lines.ts");
  // Puts a line below the one that cannot be made. Its own insert is not broken, and at the end it
  // must be stored under its parent.
  await addChild(outline, outline.tree.nodesOf(missingId)[0], { split: false });
  type("below a");
  await vi.advanceTimersByTimeAsync(5000);
  expect(stored()).toEqual(["one", "b", "c", "two"]);
  fault.isIn = () => false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(stored()).toEqual(["one", "a", "b", "c", "two"]);
  expect(stored(missingId)).toEqual(["below a"]);
  expect(shown()).toEqual(["one", "a", "below a", "b", "c", "two"]);
});

test("a move that fails is told, and the lines go back to where they are stored", async () => {
  const { outline, fault, stored, shown } = await open("one\ntwo");
  fault.isIn = () => true;
  // Not awaited: the next line expects the new order at once, before the clock moves and the
  // failure shows.
  void outline.shift(1);
  expect(shown()).toEqual(["two", "one"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(warn).toHaveBeenCalledOnce();
  expect([shown(), stored()]).toEqual([
    ["one", "two"],
    ["one", "two"],
  ]);
});

test("an edit that does not end is told of once, and keeps nothing that is written from the disk", async () => {
  const { outline, stored, type } = await open("first\nlast");
  const handOver = vi.spyOn(outline.notes, "keepWhatIsWritten");
  // Gets the real resolve function only when the queued edit starts, so end() is of use only after
  // that.
  let end = () => {};
  void outline.writes.add("endless", () => new Promise<void>((resolve) => (end = resolve)));
  type("first!");
  outline.onPressedEnter();
  await vi.advanceTimersByTimeAsync(25_000);
  // The text of "first!" is stored although the edit hangs, while the line made by Enter is still
  // absent.
  expect([stored(), warn.mock.calls.length, handOver.mock.calls.length]).toEqual([["first!", "last"], 1, 2]);
  end();
  await vi.advanceTimersByTimeAsync(1000);
  // The undefined is the new empty line, whose key has no first item.
  expect(stored()).toEqual(["first!", undefined, "last"]);
});

test.each([
  ["never ends", () => new Promise(() => {})],
  ["fails", () => Promise.reject(new Error("no index"))],
])("an edit for which something is looked up is written although that %s", async (_, lookUp) => {
  const { outline } = await open("one");
  const write = vi.fn(async () => {});
  void outline.writes.add("paste", write, lookUp);
  await vi.advanceTimersByTimeAsync(11_000);
  // Within the 11 seconds both cases must come to the same result: the write ran exactly once and
  // the queue is free again.
  expect([write.mock.calls.length, outline.writes.isIdle]).toEqual([1, true]);
});
