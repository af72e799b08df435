/*
 * Checks who hears of a change of focus and in which state listeners find the manager. Paths are
 * written as short strings, one letter for each step. The manager is a single object shared by all
 * tests, so each starts from a blurred page and removes the listeners it has added.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { FocusContext, type FocusId, focusIdDiff } from "#client/records/focus_id.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FocusManager } from "./focus_manager.ts";

const step = (key: string) => ({ type: FocusContext.WindowPane, key });
/**
 * "AB" becomes two steps, and "" the empty path, which is not the same as an absent one.
 */
const path = (keys: string): FocusId => [...keys].map(step);

// Clears the path and the selection, but not the immediate listeners.
beforeEach(() => FocusManager.blurFocusedElement());

// From "ABC" to "ABD" the first two steps are shared, so "A" and "AB" keep their state and sleep
// on. From "AB" to "ABC" the old end is woken as well: it was in focus itself and now only has a
// child in focus.
test.each([
  { from: "ABC", to: "ABD", woken: ["ABC", "ABD"] },
  { from: "AB", to: "ABC", woken: ["AB", "ABC"] },
  { from: "ABC", to: "A", woken: ["A", "AB", "ABC"] },
  { from: "A", to: undefined, woken: ["", "A", "absent"] },
])("a move of the focus from $from to $to wakes only $woken", ({ from, to, woken }) => {
  FocusManager.setFocusedElementId(path(from));
  const heard: string[] = [];
  const computations = ["", "A", "AB", "ABC", "ABD", "absent"].map((name) =>
    Tracker.autorun(() => {
      FocusManager.getReactOnWindowFocusId(name === "absent" ? undefined : path(name));
      heard.push(name);
    }, name),
  );
  // Every computation has run once to register its path. Only what runs after the move counts.
  heard.length = 0;
  FocusManager.setFocusedElementId(to === undefined ? undefined : path(to));
  // Watchers are only marked by the change and run later, so the test has to make them run now.
  Tracker.flush();
  expect(heard.sort()).toEqual(woken);
  for (const each of computations) each.stop("test");
});

test("an equal path, however its steps are written, is no change", () => {
  // A step with an undefined property equals one without it, and the order of properties does not
  // matter. A value of true, further down, does make a difference.
  FocusManager.setFocusedElementId([{ type: FocusContext.Popup, key: "a", blockUndoRedo: undefined }]);
  const listener = vi.fn();
  FocusManager.immediatelyNotifyOnFocusChange(listener);
  FocusManager.setFocusedElementId([{ key: "a", type: FocusContext.Popup }]);
  expect(listener).not.toHaveBeenCalled();
  FocusManager.setFocusedElementId([{ key: "a", type: FocusContext.Popup, blockUndoRedo: true }]);
  expect(listener).toHaveBeenCalledOnce();
  FocusManager.removeImmediatelyNotifyOnFocusChange(listener);
});

test("the empty path is in focus while any path is, an absent one always", () => {
  expect(FocusManager.isInFocusOrHasChildInFocus([])).toBe(false);
  expect(FocusManager.isInFocusOrHasChildInFocus(undefined)).toBe(true);
  FocusManager.setFocusedElementId(path("AB"));
  expect(["", "A", "AB", "ABC", "B"].map((each) => FocusManager.isInFocusOrHasChildInFocus(path(each)))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
});

test("listeners inside of takeFocus know that the selection follows", () => {
  const seen: boolean[] = [];
  const listener = () => {
    seen.push(FocusManager.isBatchFocusUpdateActive());
    // The error leaves `takeFocus` before the selection is set, yet the batch flag must not stay
    // on. The path has already changed by then.
    throw new Error("broken listener");
  };
  FocusManager.immediatelyNotifyOnFocusChange(listener);
  expect(() => FocusManager.takeFocus(path("A"), { anchor: 3 })).toThrow("broken listener");
  FocusManager.removeImmediatelyNotifyOnFocusChange(listener);
  expect(seen).toEqual([true]);
  expect(FocusManager.isBatchFocusUpdateActive()).toBe(false);
  FocusManager.takeFocus(path("A"));
  expect(FocusManager.getFocusProps()).toEqual({ type: "text" });
});

test("undo puts the focus back, and listeners hear of it on the same path too", () => {
  FocusManager.takeFocus(path("A"), { anchor: 9 });
  const listener = vi.fn(() => expect(FocusManager.isRestoringFocusFromGlobalUndoRedo()).toBe(true));
  FocusManager.immediatelyNotifyOnFocusChange(listener);
  // The path is the same as before, so an ordinary change would return early without telling
  // anybody. The second call moves to another path, which makes two notifications in all.
  FocusManager.restoreFocusFromGlobalUndoRedo(path("A"), { type: "text", anchor: 2 });
  FocusManager.restoreFocusFromGlobalUndoRedo(path("AB"), { type: "text", anchor: 1 });
  FocusManager.removeImmediatelyNotifyOnFocusChange(listener);
  expect(listener).toHaveBeenCalledTimes(2);
  expect(FocusManager.getFocusProps()?.anchor).toBe(1);
});

test("the rest of a path below a prefix", () => {
  expect(focusIdDiff(path("A"), path("ABC"))).toEqual(path("BC"));
  // Only a path that begins with the whole prefix has a rest. A prefix that is longer, or differs,
  // gives an empty path.
  expect(focusIdDiff(path("AB"), path("A"))).toEqual([]);
  expect(focusIdDiff(path("X"), path("AB"))).toEqual([]);
});
