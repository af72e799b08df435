/*
 * Tests `TabStore` in a window made of plain callbacks: going to a tab calls `arrive` at once, and
 * what is saved lands in `stored`. The tests start with the tabs a, b and c, the last one current,
 * and compare the row as text. The id of the current tab lives in `FastSession`, outside the
 * store, so `openWindow` resets it for each new one.
 */
import { beforeEach, expect, test } from "vitest";
import { FastSession } from "#client/settings/fast_session.ts";
import { type Tab, TabStore } from "./tab_store.ts";

let stored = "";
let closed: string[] = [];
/** Whether the user goes from what the current tab shows. */
let mayLeave = true;

function openWindow(from?: string): TabStore {
  // With an id left from the store before, `takeLastShown` would answer nothing.
  FastSession.currentTabId__READ_ONLY__.set(undefined);
  const store: TabStore = new TabStore({
    knowledgeBaseId: () => "kb",
    emptyTab: { windowString: "", screenPath: "/notes" },
    navigate: (tab) => store.arrive(tab.id, { windowString: tab.windowString, screenPath: tab.screenPath }),
    leave: (close) => mayLeave && close(),
    forgetVisits: (ids) => closed.push(...ids),
    save: (text) => {
      stored = text;
    },
  });
  store.restore(from);
  const last = store.takeLastShown();
  if (last) store.switchToTab(last.id);
  return store;
}

/** What the tabs show, the current one in brackets. */
const row = (store: TabStore) => {
  const text = (tab: Tab) => tab.windowString || tab.screenPath || "";
  return store.tabs.map((tab) => (tab.id === store.currentId ? `[${text(tab)}]` : text(tab))).join(" ");
};
/**
 * Takes the way of a real visit: `idForNextVisit` gives a new id when the current tab is locked,
 * and `arrive` then makes a tab for it.
 */
const show = (store: TabStore, windowString: string) =>
  store.arrive(store.idForNextVisit(), { windowString, screenPath: undefined });

let store: TabStore;
beforeEach(() => {
  closed = [];
  mayLeave = true;
  store = openWindow();
  show(store, "a");
  for (const windowString of ["b", "c"]) store.switchToTab(store.createTab({ windowString }));
});

test("what is opened appears in the current tab, and beside it when that is locked", () => {
  expect(row(store)).toBe("a b [c]");
  store.switchToTab(store.tabs[0].id);
  show(store, "a2");
  expect(row(store)).toBe("[a2] b c");
  store.lockTab(store.currentId!);
  show(store, "d");
  expect(row(store)).toBe("a2 [d] b c");
});

test("the neighbour takes over from a closed tab; the last one leaves an empty tab", () => {
  const [a, b, c] = store.tabs.map(({ id }) => id);
  store.switchToTab(b);
  store.closeTab(b);
  expect(row(store)).toBe("a [c]");
  store.closeTab(c);
  store.closeTab(a);
  expect(row(store)).toBe("[/notes]");
  expect(closed).toEqual([b, c, a]);
  // Once too often: the empty tab is not what somebody wants back.
  store.closeTab(store.currentId!);
  // The last closed comes back first, each at its old index: a at 0, c at 1, then b at 1, which
  // pushes c on.
  store.reopenClosed();
  store.reopenClosed();
  store.reopenClosed();
  expect(row(store)).toBe("a [b] c /notes");
});

test("the current tab stays as long as the user stays at what it shows", () => {
  mayLeave = false;
  const [a, , c] = store.tabs.map(({ id }) => id);
  store.closeTab(c);
  // Would close b and c together. As c is current, the refusal keeps b too.
  store.closeOtherTabs(a);
  expect(row(store)).toBe("a b [c]");
  // A tab in the background closes without asking `leave`.
  store.closeTab(a);
  expect(row(store)).toBe("b [c]");
});

test("locked tabs stay when others are closed", () => {
  const [a, , c] = store.tabs.map(({ id }) => id);
  store.lockTab(c);
  store.closeRightTabs(a);
  expect(row(store)).toBe("a [c]");
  store.closeOtherTabs(a);
  expect(row(store)).toBe("a [c]");
});

test("the next start shows the same tabs, but none of another knowledge base", () => {
  store.renameTab(store.tabs[1].id, "Mine");
  store.switchToTab(store.tabs[1].id);
  const again = openWindow(stored);
  expect([row(again), again.current?.customTitle]).toEqual(["a [b] c", "Mine"]);
  // Only the value is replaced: with its quotes, "kb" does not match the key "kbId".
  expect(openWindow(stored.replaceAll('"kb"', '"other"')).tabs).toEqual([]);
  // Some fail in `JSON.parse`, the others when `tabs` or a tab's `id` is read; both end in the
  // same catch.
  for (const damaged of ["{", "null", "undefined", "{}", '{"tabs":[null]}'])
    expect(openWindow(damaged).tabs).toEqual([]);
});

test("tabs change their places, and a step after the last leads to the first", () => {
  store.move(store.tabs[2].id, 0);
  expect(row(store)).toBe("[c] a b");
  // From index 0 this is -1 % 3 = -1, which `at` reads as the last tab. The step back is (2 + 1) %
  // 3 = 0.
  store.switchBy(-1);
  expect(row(store)).toBe("c a [b]");
  store.switchBy(1);
  expect(row(store)).toBe("[c] a b");
});
