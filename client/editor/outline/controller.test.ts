/*
 * Runs the outline controller without a page and compares outlines written as text. Most cases go
 * through openAt, which builds the notes and sets caret or selection from marks in the text; then
 * an operation runs, shown reads the tree, and stored waits for the writes and reads the notes.
 * The notes and outline variables are replaced by each opening, and the helpers use whichever is
 * current. The table cases run over both kinds of notes, so that the two must behave alike.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { provide } from "#libs/shared/service.ts";
import { lineTexts } from "../line/needs.ts";
import { flushAllTextCaches } from "../line/zib_text_cache.ts";
import { HierarchyEditorTreeController } from "./controller.ts";
import { outlineSettings } from "./needs.ts";
import { MemoryNotes, outlineBelow } from "./notes/memory_notes.ts";
import type { NotesPort } from "./notes/notes_port.ts";
import { ZibNotes } from "./notes/zib_notes.ts";
import { waitingCut } from "./pasting/waiting_cut.ts";

let notes: NotesPort;
let outline: HierarchyEditorTreeController;

/**
 * Each entry builds notes from the same outline text, so a case needs no knowledge of which kind
 * it runs over.
 */
const ports: Record<string, (text: string) => Promise<NotesPort>> = {
  // Writes take their time, so that races show.
  "made-up notes": async (text) => MemoryNotes.fromOutline(text, { delay: () => Math.random() * 4 }),
  "the model": async (text) => new ZibNotes((await openOutline(text))("doc").owner),
};

// The focus is shared by the whole application, so a caret left by one test would otherwise be
// there in the next.
beforeEach(() => FocusManager.setFocusedElementId(undefined));

async function open(port: string, text: string): Promise<void> {
  // Two more spaces put every line below the title: "one" with "  a" below it becomes "  one" and
  // "    a" under "doc".
  notes = await ports[port](`doc\n${text.replace(/^/gm, "  ")}`);
  provide(lineTexts, {
    read: (id) => notes.text(id),
    write: (id, next) => notes.writeText(id, next),
    triggerExternalTextUpdateVersion() {},
  });
  const focusId = [{ type: FocusContext.HierarchyEditorTree }];
  outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId });
  await outline.open();
  await outline.grower.whenDone();
}

/** "b|ar" is the text of a line with the caret in it, "[bar]" a selected line. */
function shown(): string {
  const { focus, texts, tree } = outline;
  const selected = focus.selectedNodes;
  // The title in row 0 is left out. Its children have depth 1 and so get no indent.
  const rows = tree.nodesAsList.slice(1).map((node) => {
    // Parts of a text that are not plain strings count as a single arrow.
    const text = texts
      .richTextOf(node.zibId)
      .map((item) => (typeof item === "string" ? item : "→"))
      .join("");
    const caret = focus.caretLine;
    const withCaret = caret?.node === node ? `${text.slice(0, caret.end)}|${text.slice(caret.end)}` : text;
    return "  ".repeat(node.depth - 1) + (selected.includes(node) ? `[${text}]` : withCaret);
  });
  return rows.join("\n");
}

/** What is stored once everything is written, and whether the tree still agrees with it. */
async function stored(): Promise<string> {
  // Taken before anything is awaited, so that a tree that changes when its own writes come back is
  // noticed. The marks are dropped, as only the lines are compared.
  const before = shown().replace(/[|[\]]/g, "");
  // From the typed texts to the outline's queue and on to the notes: each stage can hand work to
  // the next one. The pause at the end leaves time for late changes to reach the tree.
  await flushAllTextCaches();
  await outline.writes.whenIdle();
  await notes.settled();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(shown().replace(/[|[\]]/g, "")).toBe(before);
  return outlineBelow(notes, "doc").replace(/\n$/, "");
}

/**
 * Drops blank lines and the indent that all lines share: with indents of 4 and 6, 4 go and the
 * second line keeps 2. An empty line can therefore stand in an expected result, but not in a text
 * to open.
 */
function outlineText(text: string): string {
  const lines = text.split("\n").filter((line) => line.trim());
  const indent = Math.min(...lines.map((line) => line.search(/\S/)));
  return lines.map((line) => line.slice(indent)).join("\n");
}

/** Puts the caret where the text has "|", or selects the lines in brackets, and answers the text without marks. */
async function openAt(port: string, text: string): Promise<void> {
  const marked = outlineText(text);
  await open(port, marked.replace(/[|[\]]/g, ""));
  // Lines are found by their text, which serves as their id here, so texts have to be unique.
  // Without the trim, the indent would count towards the caret's offset: "  b|c" has to give line
  // "bc" and offset 1.
  const ids = marked.split("\n").map((line) => line.trim());
  const withCaret = ids.find((line) => line.includes("|"));
  if (withCaret) outline.focusOnChild("doc", withCaret.replace("|", ""), withCaret.indexOf("|"));
  const selected = ids.filter((line) => line.startsWith("[")).map((line) => line.slice(1, -1));
  if (selected.length > 0) outline.focus.selectRange(selected, "doc");
}

/**
 * These are functions because the outline doesn't exist yet when the table of cases is built.
 */
const enter = () => outline.onPressedEnter();
const backspace = () => outline.mergeOnBackspace(-1);
const removeSelected = () => outline.edits.removeLines(outline.focus.selectedNodes);
const paste = (...texts: string[]) =>
  outline.clipboard.insertAt(
    outline.focus.node!,
    texts.map((text) => ({ key: [text], children: [] })),
  );
const forwardDelete = () => outline.mergeOnBackspace(1);

test("undo right behind a cut takes back that, and the next one the words before it", async () => {
  await openAt("the model", "[one]\ntwo");
  // Nothing is really undone; the test only counts whether the step reaches the notes.
  const undo = vi.spyOn(notes, "undo").mockResolvedValue();
  const cut = { id: "cut", knowledgeBaseId: notes.knowledgeBaseId, zibIds: ["one"], portalId: "doc" };
  waitingCut.mark(cut);
  await outline.undo();
  // The cut line was still selected, so undo only cleared the mark and the notes were not asked.
  expect([waitingCut.marked, undo.mock.calls.length]).toEqual([undefined, 0]);
  waitingCut.mark(cut);
  outline.focusOnChild("doc", "two");
  await outline.undo();
  // With the caret in "two" the cut line is no longer selected: undo goes to the notes, and the
  // mark stays.
  expect([waitingCut.marked, undo.mock.calls.length]).toEqual([cut, 1]);
  // The mark lives outside the outline and would last into the tests that follow.
  waitingCut.clear();
});

describe.each(Object.keys(ports))("over %s", (port) => {
  test.each<[name: string, before: string, act: () => unknown, after: string]>([
    ["Enter splits a line", "hello| world\nend", enter, "hello\n| world\nend"],
    ["Enter may leave a text whole", "hello| world", () => outline.onPressedEnter({ split: false }), "hello world\n|"],
    ["Enter at the end", "one|\ntwo", enter, "one\n|\ntwo"],
    ["Enter at the start opens a line above", "one\n|two", enter, "one\n\n|two"],
    ["Enter in a line with children goes on below it", "one|\n  child", enter, "one\n  |\n  child"],
    ["Backspace joins with the line above", "one\n|two", backspace, "one|two"],
    ["Backspace brings children along", "one\n|two\n  child", backspace, "one|two\n  child"],
    ["Backspace joins with the parent", "one\n  |two\n    child\n  three", backspace, "one|two\n  child\n  three"],
    ["Backspace does nothing in the first line", "|one\ntwo", backspace, "|one\ntwo"],
    ["Delete joins with the line below", "one|\ntwo\n  child", forwardDelete, "one|two\n  child"],
    ["Tab moves under the line above", "one\n  a\n|two\nthree", () => outline.indent(), "one\n  a\n  |two\nthree"],
    ["Tab in the first line changes nothing", "|one\ntwo", () => outline.indent(), "|one\ntwo"],
    ["Shift+Tab moves behind the parent", "one\n  |a\n  b\ntwo", () => outline.outdent(), "one\n  b\n|a\ntwo"],
    ["Shift+Tab at the top changes nothing", "|one", () => outline.outdent(), "|one"],
    ["a line moves up with its children", "one\n|two\n  child", () => outline.shift(-1), "|two\n  child\none"],
    ["two selected lines move down", "[A]\n[B]\nC\nD", () => outline.shift(1), "C\n[A]\n[B]\nD"],
    ["selected lines move no further than the end", "A\n[B]\n[C]", () => outline.shift(1), "A\n[B]\n[C]"],
    ["selected lines are removed", "A\n[B]\n  child\n[C]\nD", removeSelected, "A|\nD"],
    ["the caret stays out of the title when the first lines are removed", "[A]\n[B]\nC", removeSelected, "|C"],
    ["all lines give way to an empty one", "[A]\n  child\n[B]", removeSelected, "|"],
    ["Enter behind selected lines", "[A]\n  child\nB", enter, "A\n  child\n|\nB"],
    ["pasted lines come first below a line", "one|\n  child", () => paste("a", "b"), "one\n  a\n  b|\n  child"],
    ["Enter in an empty last line leads out", "one\n  a|\ntwo", () => [enter(), enter()], "one\n  a\n|\ntwo"],
    ["Enter in an empty line among others stays", "one\n  a|\n  b", () => [enter(), enter()], "one\n  a\n  \n  |\n  b"],
  ])("%s", async (_, before, act, after) => {
    await openAt(port, before);
    const done = act();
    // Checked before the promise is awaited, since operations have to show their result at once.
    // What is stored is compared only afterwards.
    expect(shown()).toBe(after);
    await done;
    expect(await stored()).toBe(after.replace(/[|[\]]/g, ""));
  });

  test.each<[name: string, act: () => unknown, after: string]>([
    ["Tab", () => outline.indent(), "one\n  hidden\n  |two\n    child"],
    ["Backspace", backspace, "one|two\n  hidden\n  child"],
  ])("%s opens a closed line and puts lines behind what it hid", async (_, act, after) => {
    await openAt(port, "one\n  hidden\n|two\n  child");
    // Row 0 is the title, so this closes "one", and "hidden" leaves the list of rows.
    await outline.moves.toggleCollapse([outline.nodesAsList[1]]);
    await act();
    // Polled, unlike in the table above: the lines of a closed parent may come back a moment
    // later.
    await expect.poll(shown).toBe(after);
    expect(await stored()).toBe(after.replace("|", ""));
  });

  test("after a long text has been pasted, writing goes on at its end", async () => {
    await openAt(port, "one|\ntwo");
    const child = { key: ["child"], children: [] };
    const lines = Array.from({ length: 200 }, (_, i) => ({ key: [`${i}`], children: [child] }));
    outline.clipboard.insertAt(outline.focus.node!, lines);
    // Only the end is compared: the last two of the 200 pasted lines, each with its child, and the
    // caret behind the very last child.
    await expect.poll(shown).toMatch(/\n198\n {2}child\n199\n {2}child\|\ntwo$/);
    await stored();
  });

  test("Shift with the other arrow goes back the way that the selection came", async () => {
    await openAt(port, "one\n  a\n  b|c\ntwo");
    const steps = ([-1, -1, -1, 1, 1, 1] as const).map((direction) => {
      outline.selection.expandSelectionRelative(direction);
      return shown().replace(/\s+/g, " ");
    });
    // Going up from "bc" takes the line itself, then "a" as well, and then only "one", as both
    // stand below it. The way down passes the same stages and ends with the caret at its old place
    // between b and c.
    const [line, both] = ["one a [bc] two", "one [a] [bc] two"];
    expect(steps).toEqual([line, both, "[one] a bc two", both, line, "one a b|c two"]);
  });

  test("a line that another window puts between selected ones moves with them", async () => {
    await openAt(port, "A\n[B]\n[C]");
    // Written straight to the notes, past the controller, so the tree hears of it as of any
    // foreign change. The new line counts as selected because it stands between B and C.
    await notes.create(notes.draft({ key: ["new"] }), { portalId: "doc", parentId: "doc", afterId: "B" });
    await expect.poll(shown).toBe("A\n[B]\n[new]\n[C]");
    await outline.indent();
    expect(await stored()).toBe("A\n  B\n  new\n  C");
  });

  test("a new line stays where it is when another window removes those above it before it is written", async () => {
    await openAt(port, "one\ntwo\nthree|\nfour");
    // The removal has begun, but the tree still shows "two" and "three" when Enter opens a line
    // behind "three". Once they are gone, "one" is the nearest line left above the new one.
    outline.writes.waitFor(notes.remove(["two", "three"], "doc"));
    outline.onPressedEnter();
    await expect.poll(shown).toBe("one\n|\nfour");
    expect(await stored()).toBe("one\n\nfour");
  });

  test("what another window removes below a line is gone where that line has moved together with its new parent", async () => {
    await openAt(port, "one\n  gone\n  left\ntwo\nthree|");
    const moveBelow = (id: string, parentId: string) =>
      notes.move([id], { portalId: "doc" }, { portalId: "doc", parentId });
    // The tree hears of all of it at once.
    await outline.writes.addAtOnce("otherWindow", () =>
      Promise.all([notes.remove(["gone"], "doc"), moveBelow("one", "two"), moveBelow("two", "three")]),
    );
    await expect.poll(shown).toBe("three|\n  two\n    one\n      left");
  });

  test("lines that have been moved out can have those that followed them below them afterwards", async () => {
    await openAt(port, "one\n  a\n  [b]\n  [c]\n  d\n  e\ntwo");
    await outline.outdent();
    // After the outdent, d and e are still below "one", with b and c behind it. This step puts b
    // and c where they came from, and d and e go below c.
    await outline.moves.outdentInOriginalLocation();
    expect(await stored()).toBe("one\n  a\nb\nc\n  d\n  e\ntwo");
    // A second call finds nothing left to take along and must change nothing.
    await outline.moves.outdentInOriginalLocation();
    expect(await stored()).toBe("one\n  a\nb\nc\n  d\n  e\ntwo");
  });

  test("Shift+Tab can take along the lines that followed", async () => {
    provide(outlineSettings, { splitsOnlyWithAlt: () => false, outdentsWithFollowing: () => true });
    await openAt(port, "one\n  a\n  |b\n    b1\n  c\n  d\ntwo");
    const done = outline.outdent();
    // Put back before anything is awaited or checked, as the setting is shared with other tests.
    // The outdent has to have read it by the time it returns.
    provide(outlineSettings, { splitsOnlyWithAlt: () => false, outdentsWithFollowing: () => false });
    expect(shown()).toBe("one\n  a\n|b\n  b1\n  c\n  d\ntwo");
    await done;
    // c and d end up behind b1, so the order of the rows is the same as before; only their depths
    // change.
    expect(await stored()).toBe("one\n  a\nb\n  b1\n  c\n  d\ntwo");
  });
});

test("an outline that has opened shows its first lines, also when the machine stood still meanwhile", async () => {
  let now = 0;
  // Each look at the clock finds another second gone, so any limit on working time seems used up
  // at once. The first lines have to appear all the same.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  await open("made-up notes", "a\n  b");
  clock.mockRestore();
  expect(shown()).toBe("a\n  b");
});

test("a live list that takes long comes later than the lines around it", async () => {
  notes = MemoryNotes.fromOutline("doc\n  a\n  list = found\n  b\nfound");
  let endReading = () => {};
  const list = new Promise<void>((resolve) => {
    // A promise runs its function at once, so endReading can already end the wait when the test
    // calls it.
    endReading = resolve;
  });
  // Kept from before the replacement below, which calls it with the notes as `this`.
  const { shownChildren } = notes;
  const inMemory = new Set(["doc"]);
  notes.loadLines = async () => ["list"];
  notes.load = (id) => list.then(() => void inMemory.add(id));
  // Until its reading has ended, the list looks as if it had no lines.
  notes.shownChildren = (id, portalId) => (inMemory.has(id) ? shownChildren.call(notes, id, portalId) : []);
  outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId: [] });
  // True stands for a document seen from its top. Opening then waits only briefly for lists, and
  // this one is held back until endReading.
  await outline.open(Promise.resolve(true));
  // On a busy machine the lines behind a portal come a moment later.
  await outline.grower.whenDone();
  expect(shown()).toBe("a\nlist\nb");
  endReading();
  // First the list has to be in memory, then the tree has to take up its lines; only after both
  // can "found" be expected.
  await outline.whenRead();
  await outline.sync.whenDone();
  expect(shown()).toBe("a\nlist\n  found\nb");
});
