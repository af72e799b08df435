/*
 * Checks the line editor from stored text to stored text: each case builds an editor, sets a
 * selection by offsets, edits, and compares what would be stored. The tables go from plain edits
 * through marks and hints to clozes and struck words that end or go on, and last to open searches
 * and commands. Most edits call the transforms directly; the cases about clozes put back and
 * struck words run through `EditorCommands`, since their outcome depends on several commands in a
 * row on one editor.
 */
import { expect, test, vi } from "vitest";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { provide } from "#libs/shared/service.ts";
import { EditorCommands } from "../editor_commands.ts";
import { notices } from "../needs.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText, storedSelectionOffsets } from "./conversion.ts";
import { insertCardHint, insertHintToTheClosestCloze } from "./hints.ts";
import { LinearEditor } from "./linear_editor.ts";
import { applyMarkToRange, clozeAtSelection, clozeWithinSelection, toggleMarkOnRangeLinearEditor } from "./marks.ts";
import { MoveUnit } from "./move_units.ts";
import * as transforms from "./transforms.ts";

const { BOLD, CARD_HINT_BACK, CLOZE, CLOZE_HINT, INLINE_LINK, INLINE_LINK_URL, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT } =
  RichTextMark;
/**
 * Void items in their stored form, without an element id. Each counts as one character in the
 * offsets below.
 */
const zib = { i: "q", _id: "z" } as const;
const image = { i: "i", url: "a.png" } as const;
const bold = (text: string) => ({ i: "m", text, [BOLD]: true }) as const;
/**
 * The id is the same for each call, so a case with two separate clozes has to override it.
 */
const cloze = (text: string) => ({ i: "m", text, [CLOZE]: "1" }) as const;
const struck = (text: string) => ({ i: "m", text, [STRIKETHROUGH]: true }) as const;

const hint = (text: string) => ({ i: "m", text, [CARD_HINT_BACK]: true }) as const;

/**
 * Offsets run over the whole line: in "ab", a reference, "cd", offset 3 is behind the reference
 * and 4 behind the "c". The anchor may lie behind the focus, as in a selection made backwards.
 */
function editorOf(text: RichText, anchor: number, focus = anchor): LinearEditor {
  const editor = new LinearEditor(richTextToLinearEditorText(text));
  transforms.setSelectionOffset(editor, anchor, focus);
  return editor;
}

/** What is stored, and where the selection stands. */
function stateOf(editor: LinearEditor) {
  // Needs a selection, which `editorOf` has set. Anchor and focus are kept apart, so a selection
  // that turns round shows up as a difference.
  const { anchor, focus } = editor.selectionOffsets()!;
  return [linearEditorTextToRichText(editor.text), anchor, focus];
}

// Offsets count UTF-16 units. The family emoji has three signs of two units and two joiners, 8 in
// all, so behind "a" and the emoji the caret is at 9, and one Backspace has to bring it to 1.
test.each<
  [name: string, text: RichText, selection: [number, number?], edit: (editor: LinearEditor) => void, after: unknown]
>([
  ["Backspace takes a whole reference", ["a", zib, "b"], [2], (e) => transforms.makeDelete(e, -1), [["ab"], 1, 1]],
  ["Delete takes a whole image", [image], [0], (e) => transforms.makeDelete(e, 1), [[], 0, 0]],
  ["Backspace takes a whole emoji", ["a👨‍👩‍👧b"], [9], (e) => transforms.makeDelete(e, -1), [["ab"], 1, 1]],
  ["Delete takes a letter with its accent", ["e\u0301x"], [0], (e) => transforms.makeDelete(e, 1), [["x"], 0, 0]],
  [
    "a word back, over the blanks after it",
    ["one two  "],
    [9],
    (e) => transforms.makeDelete(e, -1, MoveUnit.WORD),
    [["one "], 4, 4],
  ],
  [
    "a selection over several items",
    ["ab", zib, bold("cd")],
    [4, 1],
    (e) => transforms.makeDelete(e, -1),
    [["a", bold("d")], 1, 1],
  ],
  [
    "a range without its void items",
    ["ab", zib, "cd"],
    [1, 4],
    (e) => transforms.deleteRange(e, e.selection!, false),
    [["a", zib, "d"], 1, 1],
  ],
  ["text keeps the marks around it", [bold("ab")], [1], (e) => transforms.insertText(e, "x"), [[bold("axb")], 2, 2]],
  [
    "text after a reference has no marks",
    [bold("a"), zib],
    [2],
    (e) => transforms.insertText(e, "x"),
    [[bold("a"), zib, "x"], 3, 3],
  ],
  [
    "text at a void item is a new item",
    [zib],
    [0],
    (e) => transforms.insertText(e, "x", { path: 1, offset: 1 }),
    [[zib, "x"], 2, 2],
  ],
  [
    "typing over a reference replaces it",
    ["ab", zib, "c"],
    [1, 3],
    (e) => transforms.replaceSelection(e, "x"),
    [["axc"], 2, 2],
  ],
  [
    "typing over a whole hint keeps it",
    ["a", hint("old")],
    [1, 4],
    (e) => transforms.replaceSelection(e, "n"),
    [["a", hint("n")], 2, 2],
  ],
  [
    "a reference inside a text",
    ["ab"],
    [1],
    (e) => transforms.insertNode(e, { ...zib, elementId: "n" }),
    [["a", zib, "b"], 2, 2],
  ],
  ["removing an item before the caret", [zib, "ab"], [2], (e) => transforms.deleteNode(e, 1), [["ab"], 1, 1]],
  ["past the end is the end", ["ab"], [0], (e) => transforms.setSelectionOffset(e, 1, 99999), [["ab"], 1, 2]],
])("%s", (_, text, selection, edit, after) => {
  const editor = editorOf(text, ...selection);
  edit(editor);
  expect(stateOf(editor)).toEqual(after);
  // No two items may share an id after an edit, also where one was split in two: ended clozes and
  // struck words are remembered by id, and a shared one would end both parts.
  const ids = editor.text.map((item) => item.elementId);
  expect(new Set(ids).size).toBe(ids.length);
});

// Compares the stored text alone. Where the place of the caret matters, a typed "x" shows it.
test.each<
  [name: string, text: RichText, selection: [number, number?], edit: (editor: LinearEditor) => void, after: RichText]
>([
  [
    "a partly bold range becomes bold",
    [bold("a"), "b", zib],
    [0, 3],
    (e) => toggle(e, BOLD),
    [bold("ab"), { ...zib, [BOLD]: true }],
  ],
  ["a bold range loses it", ["x", bold("abc")], [2, 3], (e) => toggle(e, BOLD), ["x", bold("a"), "b", bold("c")]],
  ["a cloze leaves trailing blanks out", ["word  x"], [0, 6], (e) => toggle(e, CLOZE, "1"), [cloze("word"), "  x"]],
  ["no cloze over blanks alone", ["a  b"], [1, 3], (e) => toggle(e, CLOZE, "1"), ["a  b"]],
  [
    "a hint goes to the nearest cloze without one",
    [cloze("ab"), " ---- ", { i: "m", text: "cd", [CLOZE]: "2" }, " "],
    [6],
    (e) => typeAfter(e, insertHintToTheClosestCloze),
    [cloze("ab"), " ---- ", { i: "m", text: "cd", [CLOZE]: "2" }, { i: "m", text: "x", [CLOZE_HINT]: true }, " "],
  ],
  [
    "a hint of the back stands after the delimiter",
    ["a", { i: "s" }, "b"],
    [0],
    (e) => typeAfter(e, () => insertCardHint(e, "back")),
    ["a", { i: "s" }, { i: "m", text: "x", [CARD_HINT_BACK]: true }, "b"],
  ],
  [
    "a link removes the cloze",
    [cloze("ab")],
    [0, 2],
    (e) => applyMarkToRange(e, INLINE_LINK_URL, "https://a.example"),
    [{ i: "m", text: "ab", [INLINE_LINK_URL]: "https://a.example" }],
  ],
  [
    "raised text is not lowered too",
    [{ i: "m", text: "a", [SUBSCRIPT]: true }],
    [0, 1],
    (e) => toggle(e, SUPERSCRIPT),
    [{ i: "m", text: "a", [SUPERSCRIPT]: true }],
  ],
  [
    "typed text takes marks set at the caret",
    ["ab"],
    [1],
    (e) => {
      // With nothing selected the mark has no text to go on, so it has to wait at the caret for
      // the "x".
      toggle(e, BOLD);
      transforms.insertText(e, "x");
    },
    ["a", bold("x"), "b"],
  ],
  [
    "marks set and taken back leave nothing",
    ["ab"],
    [1],
    (e) => {
      // The second toggle takes the first back. The "x" must then join the text around it, so that
      // one plain item is stored and not three.
      toggle(e, BOLD);
      toggle(e, BOLD);
      transforms.insertText(e, "x");
    },
    ["axb"],
  ],
])("%s", (_, text, selection, edit, after) => {
  const editor = editorOf(text, ...selection);
  edit(editor);
  expect(linearEditorTextToRichText(editor.text)).toEqual(after);
});

// The words are offsets in "at 15 C or 20", where the cloze covers 3 to 7. A new cloze within the
// old words gets the id "1" back; one over 11 to 13 must get another.
test.each<[name: string, words: [number, number], after: RichText]>([
  ["the same words", [3, 7], ["at ", cloze("15 C"), " or 20"]],
  ["fewer words", [3, 5], ["at ", cloze("15"), " C or 20"]],
  ["other words", [11, 13], ["at 15 C or ", { ...cloze("20"), [CLOZE]: expect.not.stringMatching("^1$") }]],
])("a cloze that was taken away goes on with its card when it is put back: %s", (_, words, after) => {
  const editor = editorOf(["at ", cloze("15 C"), " or 20"], 3, 7);
  const commands = new EditorCommands(editor);
  // Takes the cloze away, as the selection covers exactly its words. The second call then makes
  // one at the new selection.
  commands.insertClozeCard();
  transforms.setSelectionOffset(editor, ...words);
  commands.insertClozeCard();
  expect(linearEditorTextToRichText(editor.text)).toEqual(after);
});

// The keys are a small script: "~" toggles the strike, "{" toggles a cloze, ">" sets the caret at
// the end, and other signs are typed. In "~>cd" the "b" is struck and left, so "cd" is plain; in
// "~cd" it is still selected, so "cd" replaces it and stays struck.
test.each<[name: string, selection: [number, number], keys: string, after: RichText]>([
  ["end at their last letter", [2, 3], "~>cd", ["a ", struck("b"), "cd"]],
  ["stay struck when somebody writes over them", [2, 3], "~cd", ["a ", struck("cd")]],
  ["end, too, when the format is switched off behind them", [2, 3], "~>~cd", ["a ", struck("b"), "cd"]],
  ["go on when it is switched on again", [2, 3], "~>~~cd", ["a ", struck("bcd")]],
  ["are struck as long as it is switched on", [3, 3], "~cd", ["a b", struck("cd")]],
  ["that follow a cloze are no part of it", [0, 3], "{>~cd", [cloze("a b"), struck("cd")]],
])("struck words %s", (_, selection, keys, after) => {
  const editor = editorOf(["a b"], ...selection);
  const commands = new EditorCommands(editor);
  // Letters arrive one at a time, so the second one shows whether the state that the first left
  // behind still holds.
  for (const key of keys) {
    if (key === "~") commands.toggleMark(STRIKETHROUGH);
    else if (key === "{") commands.toggleMark(CLOZE, "1");
    else if (key === ">") transforms.setSelectionOffset(editor, editor.length);
    else commands.insertText(key);
  }
  expect(linearEditorTextToRichText(editor.text)).toEqual(after);
});

test("refuses a cloze over a link and says so", () => {
  const info = vi.fn();
  // Takes the place of the real notices, so the message can be caught without a page to show it.
  const restore = provide(notices, { info, warn() {} });
  const link = { i: "m", text: "ab", [INLINE_LINK]: "z" } as const;
  const editor = editorOf([link], 0, 2);
  toggle(editor, CLOZE, "1");
  expect(linearEditorTextToRichText(editor.text)).toEqual([link]);
  expect(info).toHaveBeenCalledExactlyOnceWith("Clozes can't be added to links.");
  // Has to run before the next test, which would otherwise report to this mock.
  restore();
});

// `at` is the cloze in which the selection lies, not counting a blank behind it; `within` is the
// one that it covers whole. In "a bc d" the cloze is 2 to 4: a selection of 2 to 5 gives both, 2
// to 3 only the first, and 2 to 6 only the second, because it reaches the "d".
test.each<[name: string, text: RichText, selection: [number, number?], at: string | undefined, within?: string]>([
  ["the words of a cloze with a blank behind", ["a ", cloze("bc"), " d"], [2, 5], "1", "1"],
  ["a part of it", ["a ", cloze("bc"), " d"], [2, 3], "1"],
  ["more than the cloze", ["a ", cloze("bc"), " d"], [2, 6], undefined, "1"],
  ["a part of it and more", ["a ", cloze("bc"), " d"], [3, 6], undefined],
  ["two clozes", [cloze("bc"), { ...cloze("d"), [CLOZE]: "2" }], [0, 3], undefined],
  ["the caret within", [cloze("bc")], [1], "1"],
  ["the caret behind", [cloze("bc")], [2], undefined],
])("the cloze that goes on: %s", (_, text, selection, at, within) => {
  const editor = editorOf(text, ...selection);
  expect([clozeAtSelection(editor), clozeWithinSelection(editor)]).toEqual([at, within]);
});

test("stores no open command and no formula without a sign, keeps what was typed for an open search, and opens neither again", () => {
  const command = { i: "m", text: "/tab", workInProgressSlashCommand: true } as const;
  // Begins with the placeholder, which must not reach the stored text.
  const search = { i: "m", text: "\uFEFFcell", workInProgressZib: true } as const;
  const editor = editorOf(["a "], 0);
  const formula = { i: "x", text: "", elementId: "f" } as const;
  const open = { ...search, openedBy: "[[", elementId: "s" };
  // Set directly, because items read from storage lose their open state, as the last check shows.
  editor.setText([...editor.text, formula, { ...command, elementId: "c" }, open]);
  expect(linearEditorTextToRichText(editor.text)).toEqual(["a [[cell"]);
  // Two from the end is between "ce" and "ll". The stored offset is 6: the formula, the command
  // and the placeholder count for nothing there, while the two opening brackets do count.
  transforms.setSelectionOffset(editor, editor.length - 2);
  expect(storedSelectionOffsets(editor)).toEqual({ anchor: "a [[ce".length, focus: "a [[ce".length });
  expect(linearEditorTextToRichText(richTextToLinearEditorText([command, search]))).toEqual(["/tabcell"]);
});

/**
 * The letter lands where the edit has left the caret, and it fills a hint that is still empty.
 */
function typeAfter(editor: LinearEditor, edit: (editor: LinearEditor) => void): void {
  edit(editor);
  transforms.insertText(editor, "x");
}

/**
 * Without a range the mark goes to the selection. Plain marks take `true`, a cloze its id.
 */
function toggle(editor: LinearEditor, mark: RichTextMark, value: string | true = true): void {
  toggleMarkOnRangeLinearEditor(editor, undefined, mark, value);
}
