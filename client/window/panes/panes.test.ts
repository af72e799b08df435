/*
 * Checks the pane layout of a window through its address: trees of panes are written as strings,
 * parsed back, and changed by opening, closing, docking and toggling notes. Most tests start a
 * `PaneLayout` from such a string, act on it by pane id, and compare the string that results. The
 * id of a pane and the id of the document in it are different things, so many tests check both.
 * The middle part of a string like `(r400_a~b)` is the share of the first side in thousandths: 400
 * is 40 percent.
 */
import { expect, test, vi } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { SettingDefinition } from "#client/settings/setting_definition.ts";
import { legacyLayoutToWindowString } from "../tabs/legacy_layout.ts";
import { PaneLayout } from "../tabs/pane_layout.ts";
import { fromWindowString, type PaneContent, toWindowString } from "../tabs/window_string.ts";
import { areasOf, leavesOf, mapLeaves, type Split } from "../tabs/window_tree.ts";
import { readablePart } from "./crowded_panes.ts";
import { getPaneToggleAction, runPaneToggleAction } from "./notes_pane.ts";

const doc = (zibId: string, slug = "", prefix?: string): PaneContent => ({ zibId, slug, ...(prefix && { prefix }) });

/** A layout whose addresses are kept, as the window does it. */
function openWindow(start = "") {
  // Holds only what the layout itself navigates to. The start goes through `apply` and leaves no
  // entry.
  const visited: string[] = [];
  // `navigate` refers to `layout` before the constructor has returned, which works only because it
  // is called later, by a change to the layout.
  const layout: PaneLayout = new PaneLayout({
    navigate(windowString) {
      visited.push(windowString);
      // The address comes back into the layout here, so each string it produces must also be one
      // that it can parse.
      expect(layout.apply(windowString)).toBe(true);
    },
  });
  layout.apply(start);
  return { layout, visited };
}

test("a layout survives its way through an address", () => {
  const tree: Split<PaneContent> = {
    direction: "row",
    first: doc("3a", "Cell-biology--2"),
    second: {
      direction: "column",
      first: doc("b", "", "widget'letter-count'my_page"),
      second: doc("c", "c"),
      splitPercentage: 33.3,
      isPaired: false,
    },
    splitPercentage: 50,
    isPaired: true,
  };
  const text = toWindowString(tree);
  // Encoding changes nothing only if no character needs an escape. A dot would pass this check, so
  // the next line rules it out separately.
  expect(encodeURIComponent(text)).toBe(text);
  expect(text).not.toContain(".");
  expect(fromWindowString(text)).toEqual(tree);
});

// Among these are an id that is missing after the hyphen, a parenthesis left open, a split with
// one side, a pair without parentheses, an unknown direction and a prefix without a document.
test.each(["", "-", "notes-", "(r500_a~b", "(r500_a)", "a~b", "(x500_a~b)", "editor!"])("%j is no layout", (text) => {
  expect(fromWindowString(text)).toBeUndefined();
});

test("the areas of the panes cover the window", () => {
  const tree = fromWindowString("(r400_a~(c250_b~c))")!;
  // Each area reads as left, top, width, height in percent. The second side of the row starts at
  // 40 and is 60 wide; within it, b takes the upper 25 and c the other 75.
  expect(areasOf(tree).leaves.map(({ area }) => Object.values(area))).toEqual([
    [0, 0, 40, 100],
    [40, 0, 60, 25],
    [40, 25, 60, 75],
  ]);
});

// `wanted` lists the panes from most to least wanted. In the third case b goes as the last of
// "cab", and the even thirds become even halves; a border at 400 stays if both its sides do. In
// the last case a is wanted least, but stands above b, so c goes instead.
test.each([
  { layout: "(r500_a~b)", width: 400, wanted: "ab", shown: "(r500_a~b)" },
  { layout: "(r333_a~(r500_b~c))", width: 900, wanted: "cab", shown: "(r333_a~(r500_b~c))" },
  { layout: "(r333_a~(r500_b~c))", width: 700, wanted: "cab", shown: "(r500_a~c)" },
  // Somebody has moved its border.
  { layout: "(r400_a~(r500_b~c))", width: 700, wanted: "cba", shown: "(r500_b~c)" },
  { layout: "(r400_a~(r500_b~c))", width: 700, wanted: "acb", shown: "(r400_a~c)" },
  // Hiding one of two that stand above each other would win nothing.
  { layout: "(r667_(r500_(c500_a~b)~c)~d)", width: 700, wanted: "dbca", shown: "(r500_(c500_a~b)~d)" },
])("$width pixels show $shown of $layout", ({ layout, width, wanted, shown }) => {
  const tree = mapLeaves(fromWindowString(layout)!, ({ zibId }) => zibId);
  const part = readablePart(tree, width, [...wanted]);
  expect(toWindowString(mapLeaves(part, (zibId) => doc(zibId)))).toBe(shown);
});

test("panes keep their ids while others come and go", () => {
  const { layout } = openWindow("a");
  // A single pane is a tree without a split, so the tree is the pane id itself.
  const a = layout.tree as string;
  const b = layout.open(doc("b"), { inNewPane: true })!;
  expect(layout.focusedPaneId).toBe(b);
  expect(layout.windowString()).toBe("(r500_a~b)");
  // Without `inNewPane` the document replaces the one in the focused pane, whose id stays. From
  // here on, pane `b` shows document c.
  expect(layout.open(doc("c"))).toBe(b);
  layout.open(doc("d"), { paneId: a, inNewPane: true, newPaneIsFirst: true });
  // The border moves from 500 to 667, so that three panes in a row get a third each: d and a share
  // the first two thirds.
  expect(layout.windowString()).toBe("(r667_(r500_d~a)~c)");
  layout.close(layout.findShowing("d")!);
  expect(leavesOf(layout.tree)).toEqual([a, b]);
  expect(layout.sibling(a)).toBe(b);
  expect(layout.side(b)).toBe("right");
  layout.moveToOtherSide(b);
  expect([layout.windowString(), layout.side(b)]).toEqual(["(r500_c~a)", "left"]);
});

test("what opens beside all panes has room, however narrow the pane is that it comes from", () => {
  const { layout } = openWindow("(r330_a~b)");
  const opened = layout.open(doc("c"), {
    paneId: layout.findShowing("b"),
    inNewPane: true,
    newPaneIsFirst: true,
    isBesideAll: true,
  });
  // The new pane is put around the whole tree and not into the pane of b: it gets half the window,
  // and the old split keeps its 330 inside the other half.
  expect(layout.windowString()).toBe("(r500_c~(r330_a~b))");
  expect(layout.findShowing("c")).toBe(opened);
});

test("going back brings the document before into the same pane", () => {
  const { layout, visited } = openWindow("a");
  const pane = layout.tree;
  layout.open(doc("b", "B"));
  expect(visited).toEqual(["B-b"]);
  layout.apply("a");
  expect([layout.tree, layout.openDocumentIds]).toEqual([pane, ["a"]]);
  // Those who read what is open hear of it, although the panes are the same.
  const seen: string[][] = [];
  // The first run happens at once and records a. The second is pending until the flush, so without
  // that `seen` would lack b.
  Tracker.autorun(() => void seen.push(layout.openDocumentIds), "openDocumentIds");
  layout.apply("b");
  Tracker.flush();
  expect(seen).toEqual([["a"], ["b"]]);
});

test("a document that is opened again under a new name is no other visit", () => {
  const navigate = vi.fn();
  // This `navigate` only records and never applies the address, unlike the one in `openWindow`.
  const layout = new PaneLayout({ navigate });
  layout.apply("old-a");
  layout.open(doc("a", "new"));
  layout.open(doc("b"));
  expect(navigate.mock.calls).toEqual([
    ["new-a", { isSameVisit: true }],
    ["b", { isSameVisit: false }],
  ]);
});

test("an address that is no layout changes nothing", () => {
  const { layout } = openWindow("a");
  expect(layout.apply("(r500_a")).toBe(false);
  expect(layout.openDocumentIds).toEqual(["a"]);
});

test("the focus moves on when its pane closes", () => {
  const { layout } = openWindow("(r500_a~b)");
  const [a, b] = leavesOf(layout.tree);
  layout.focus(b);
  layout.close(b);
  expect(layout.focusedPaneId).toBe(a);
  layout.close(a);
  expect([layout.tree, layout.focusedPaneId]).toEqual([undefined, undefined]);
});

test("panes of notes that were merged show the one that remains", () => {
  const { layout } = openWindow("(r500_a~b)");
  // No pane shows x, which must do no harm; only the pane of b changes.
  layout.replaceMerged(new Set(["b", "x"]), doc("c"));
  expect(layout.openDocumentIds).toEqual(["a", "c"]);
});

test("panes find, change places with and take room from those around them", () => {
  const { layout } = openWindow("(r500_a~(c500_b~c))");
  const [a, b, c] = leavesOf(layout.tree);
  const around = (["left", "right", "up", "down"] as const).map((side) => layout.beside(c, side));
  expect(around).toEqual([a, undefined, b, undefined]);
  expect(layout.beside(a, "right")).toBe(b);
  layout.moveBorder(c, "up", 10);
  // a has no neighbour on its left, so its right border is the one that moves: from 500 to 400.
  layout.moveBorder(a, "left", 10);
  expect(layout.windowString()).toBe("(r400_a~(c400_b~c))");
  layout.move(c, "left");
  // c and a change places and take their ids along, while both borders stay where they are.
  expect([layout.windowString(), leavesOf(layout.tree)]).toEqual(["(r400_c~(c400_b~a))", [c, b, a]]);
});

test("of two panes with the same document the one that was asked closes, and its neighbour gets the focus", () => {
  const { layout } = openWindow("(r500_x~(c500_a~a))");
  const [x, upper, lower] = leavesOf(layout.tree);
  layout.focus(upper);
  layout.close(upper);
  expect([leavesOf(layout.tree), layout.focusedPaneId]).toEqual([[x, lower], lower]);
  // The lower pane shows this document already, but the pane that was named takes it, so both show
  // it now.
  expect(layout.open(doc("a"), { paneId: x })).toBe(x);
  expect(leavesOf(layout.tree)).toEqual([x, lower]);
});

// Taking a out leaves `(c500_b~c)`, and the place of c is then split in half for the two. Without
// a side they swap, and the borders stay at 400 and 500.
test.each([
  ["left", "(c500_b~(r500_a~c))"],
  ["down", "(c500_b~(c500_c~a))"],
  [undefined, "(r400_c~(c500_b~a))"],
] as const)("a pane is dragged to the side %s of another", (side, expected) => {
  const { layout } = openWindow("(r400_a~(c500_b~c))");
  const [a, , c] = leavesOf(layout.tree);
  layout.dock(a, c, side);
  expect([layout.windowString(), layout.findShowing("a")]).toEqual([expected, a]);
});

test.each([
  ["pdf", "(r500*editor!pdf~pdf)"],
  ["(r500*editor!pdf~pdf)", "pdf"],
  ["(r500*pdf~editor!pdf)", "pdf"],
  ["(r500_notes~pdf)", "pdf"],
  ["(r500_pdf~notes)", "pdf"],
  ["editor!pdf", "editor!pdf"],
  ["notes", "notes"],
  ["(r500_notes~more)", "(r500_notes~more)"],
])("toggling the notes of a source in the first pane of %s gives %s", async (before, after) => {
  // Every setting reads as not set, so the result does not depend on stored values.
  vi.spyOn(SettingDefinition.prototype, "getNonReactive").mockReturnValue(undefined);
  const { layout } = openWindow(before);
  const findZib = (id: string) => ({ isDrawing: () => false, isLearningSourceFile: () => id === "pdf" }) as ZibObject;
  const action = getPaneToggleAction(layout, findZib);
  // Where there is nothing to toggle, the address must stay as it was.
  if (action) await runPaneToggleAction(layout, action);
  expect(layout.windowString()).toBe(after);
});

// A split without a percentage is halved, hence the `c500`. A missing second side, an empty name
// and broken JSON must throw instead of giving a partial layout.
test.each([
  ['"Cells-a"', "Cells-a"],
  [
    '{"direction":"row","splitPercentage":30,"first":"a","second":{"direction":"column","first":"b","second":"c"}}',
    "(r300_a~(c500_b~c))",
  ],
  ['{"direction":"row","first":"a"}', undefined],
  ['""', undefined],
  ["{", undefined],
])("the tab %s of the earlier plugin", (json, windowString) => {
  if (windowString) expect(legacyLayoutToWindowString(json)).toBe(windowString);
  else expect(() => legacyLayoutToWindowString(json)).toThrow();
});
