/*
 * Finds the clozes of a line, puts hints on them and on cards, and moves the caret into hints. A
 * hint is a text item with one of the hint marks. Position ties it to its cloze: it has to follow
 * the last item directly. For a hint that is already there the commands move the caret to its end
 * or, for clozes, pass on to another one; otherwise they insert a placeholder item that typed text
 * then fills. Paths are computed from the current items, so they hold until the next edit.
 */
import { hintMarks, RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { notices } from "../needs.ts";
import { EMPTY_ITEM_PLACEHOLDER, isTextItem, type LinearItem, textItem } from "./items.ts";
import type { LinearEditor } from "./linear_editor.ts";
import { pointToOffset } from "./points.ts";
import { LinearEditorSelection } from "./selection.ts";
import { insertNode } from "./transforms.ts";

type HintMark = (typeof hintMarks)[number];

/** A cloze in the line: its first and last item. A hint stands right after the last. */
interface Cloze {
  first: number;
  last: number;
}

/** Puts the caret into the hint of the cloze at the caret, a new one where it has none. Answers false outside a cloze. */
export function openClozeHintAtCaret(editor: LinearEditor): boolean {
  // Without a selection the path is -1, which lies in no cloze, so the answer is false.
  const path = editor.selection?.anchor.path ?? -1;
  const cloze = clozesIn(editor.text).find(({ first, last }) => first <= path && path <= last);
  if (!cloze) return false;
  if (hasMark(editor.text[cloze.last + 1], RichTextMark.CLOZE_HINT)) moveToEndOf(editor, cloze.last + 1);
  else insertHint(editor, cloze.last + 1, RichTextMark.CLOZE_HINT);
  return true;
}

/** The brackets of a hint are only drawn, so the browser takes a click on them for one on the text beside it. */
export function enterHintAt(editor: LinearEditor, path: number): void {
  const { selection, text } = editor;
  if (!selection?.isCollapsed() || selection.anchor.path === path) return;
  if (!hintMarks.some((mark) => hasMark(text[path], mark))) return;
  // Coming from the left the caret enters at the start, from the right at the end; `setSelection`
  // cuts the infinite offset down to the length of the text.
  const offset = selection.anchor.path < path ? 0 : Number.POSITIVE_INFINITY;
  editor.setSelection(new LinearEditorSelection({ path, offset }));
}

export function insertHintToTheClosestCloze(editor: LinearEditor): void {
  if (!editor.selection?.isCollapsed()) return;
  const clozes = clozesIn(editor.text);
  const withoutHint = clozes.filter(({ last }) => !hasMark(editor.text[last + 1], RichTextMark.CLOZE_HINT));
  if (withoutHint.length === 0) {
    const text =
      clozes.length === 0 ? "No clozes available in the bullet." : "Every cloze in the bullet already has a hint.";
    notices().warn(translate(text));
    return;
  }
  const caret = pointToOffset(editor, editor.selection.anchor);
  // Counted to the nearer edge of the cloze. With the caret at 6, a cloze over 0 to 2 is 4 away
  // and one over 8 to 10 is 2 away, so the second gets the hint.
  const distance = ({ first, last }: Cloze) =>
    Math.min(
      Math.abs(caret - pointToOffset(editor, { path: first, offset: 0 })),
      Math.abs(caret - pointToOffset(editor, { path: last + 1, offset: 0 })),
    );
  // At equal distance the earlier cloze stays the best.
  const closest = withoutHint.reduce((best, cloze) => (distance(cloze) < distance(best) ? cloze : best));
  insertHint(editor, closest.last + 1, RichTextMark.CLOZE_HINT);
}

/** In a field that shows only the value, its start takes the place of the delimiter. */
export function insertCardHint(editor: LinearEditor, side: "front" | "back", valueOnlyMode = false): void {
  if (!editor.selection?.isCollapsed()) return;
  const delimiter = editor.delimiterPath;
  if (delimiter < 0 && !valueOnlyMode) {
    notices().warn(translate("The bullet has no card delimiter!"));
    return;
  }
  const mark = side === "front" ? RichTextMark.CARD_HINT_FRONT : RichTextMark.CARD_HINT_BACK;
  // The last item with the mark counts, because a format on some of its words can split a hint
  // into several items.
  const present = editor.text.findLastIndex((item) => hasMark(item, mark));
  if (present >= 0) moveToEndOf(editor, present);
  else insertHint(editor, side === "front" ? Math.max(0, delimiter) : delimiter + 1, mark);
}

export function insertMultiLineCardItemHint(editor: LinearEditor): void {
  if (!editor.selection?.isCollapsed()) return;
  const present = editor.text.findIndex((item) => hasMark(item, RichTextMark.MULTILINE_CARD_HINT));
  if (present >= 0) moveToEndOf(editor, present);
  else insertHint(editor, 0, RichTextMark.MULTILINE_CARD_HINT);
}

/**
 * The new item takes the given path and what stood there follows it. With a delimiter at path 3, a
 * front hint goes to 3 and a back hint to 4; with none (-1), both go to 0.
 */
function insertHint(editor: LinearEditor, path: number, mark: HintMark): void {
  insertNode(editor, textItem(EMPTY_ITEM_PLACEHOLDER, { [mark]: true }), { path, offset: 0 });
}

function moveToEndOf(editor: LinearEditor, path: number): void {
  editor.setSelection(new LinearEditorSelection({ path, offset: Number.POSITIVE_INFINITY }));
}

/**
 * Neighbours with the same id form one cloze, so bold words within it do not divide it. Ids 1, 1,
 * none, 1 give two clozes: items 0 to 1 and item 3.
 */
export function clozesIn(items: readonly LinearItem[]): Cloze[] {
  const clozes: Cloze[] = [];
  let openId: unknown;
  for (const [path, item] of items.entries()) {
    const id = RichTextMark.CLOZE in item ? item[RichTextMark.CLOZE] : undefined;
    if (id && id === openId) clozes.at(-1)!.last = path;
    else if (id) clozes.push({ first: path, last: path });
    // Also set for an item without a cloze, which closes the run before it.
    openId = id;
  }
  return clozes;
}

/**
 * Answers false for a path past the end, so callers may ask for the item after the last one.
 */
function hasMark(item: LinearItem | undefined, mark: HintMark): boolean {
  return isTextItem(item) && item[mark] === true;
}
