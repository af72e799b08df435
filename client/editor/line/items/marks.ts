import { hintMarks, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { notices } from "../needs.ts";
import {
  EMPTY_ITEM_PLACEHOLDER,
  isTextItem,
  isWithoutText,
  isWorkInProgress,
  itemLength,
  type LinearItem,
  type LinearRange,
  marksOnTextItem,
  nextElementId,
  textItem,
} from "./items.ts";
import type { LinearEditor } from "./linear_editor.ts";
import { itemsAtRange, pointToOffset, sliceItems } from "./points.ts";
import { insertNode, replaceStretch, spliceNodesAtPath } from "./transforms.ts";

export type MarkValue = string | number | boolean | null | undefined;

export interface ApplyMarkOptions {
  /** Void items in the range stay as they are. */
  preventMarkingVoidItems?: boolean;
  /** Text typed next has this mark alone. */
  forceRemoveAllPriorMarks?: boolean;
}

export interface ToggleMarkOptions extends ApplyMarkOptions {
  /** What the range gets when all of it has the mark already. */
  toggleOffValue?: MarkValue;
  /** Any value counts as having the mark. */
  toggleOffForAnyTrueyValue?: boolean;
  forceToggledOnValue?: boolean;
}

/** Takes the mark off when everything in the range has it; otherwise puts it on everything. */
export function toggleMarkOnRangeLinearEditor(
  editor: LinearEditor,
  range: LinearRange | undefined,
  mark: RichTextMark,
  value: MarkValue = true,
  options: ToggleMarkOptions = {},
): void {
  if (!editor.selection) return;
  const target = range ?? editor.selection;
  let [from, to] = offsetsOf(editor, target);
  const isCaret = from === to;
  if (mark === RichTextMark.CLOZE && !isCaret) {
    to -= trailingWhitespace(sliceItems(editor.text, from, to));
    if (to <= from) return;
  }
  const covered = isCaret ? [editor.text[target.start.path]] : sliceItems(editor.text, from, to);
  const isOn = covered.every((item) => {
    const held = markValueOf(item, mark);
    return held === value || (options.toggleOffForAnyTrueyValue && Boolean(held));
  });
  const next = isOn && !options.forceToggledOnValue ? options.toggleOffValue : value;
  if (isCaret) markNextTypedText(editor, target, mark, next, options);
  else markStretch(editor, from, to, mark, next, options);
}

export function applyMarkToRange(
  editor: LinearEditor,
  mark: RichTextMark,
  value: MarkValue,
  range: LinearRange | undefined = editor.selection,
  options: ApplyMarkOptions = {},
): void {
  if (!range) return;
  const [from, to] = offsetsOf(editor, range);
  if (from === to) markNextTypedText(editor, range, mark, value, options);
  else markStretch(editor, from, to, mark, value, options);
}

export function hasMarkAtSelectionAnchor(editor: LinearEditor, mark: RichTextMark): boolean {
  return Boolean(editor.selection && markValueOf(editor.text[editor.selection.anchor.path], mark));
}

export function textInSelection(editor: LinearEditor): string {
  if (!editor.selection) return "";
  return itemsAtRange(editor, editor.selection)
    .map((item) => (isTextItem(item) ? item.text : ""))
    .join("");
}

/**
 * The cloze within which the caret stands, or that all selected words have, apart from blanks at their edges. What takes their
 * place goes on with it, or its card would be lost.
 */
export function clozeAtSelection(editor: LinearEditor): string | undefined {
  const { selection, text } = editor;
  if (!selection) return undefined;
  if (selection.isCollapsed()) {
    const { offset, path } = selection.anchor;
    const item = text[path];
    const isWithin = isTextItem(item) && (isWithoutText(item) || offset < item.text.length);
    return isWithin ? clozeOf(item) : undefined;
  }
  const words = itemsAtRange(editor, selection).filter((item) => !isTextItem(item) || item.text.trim());
  const clozes = new Set(words.map(clozeOf));
  return clozes.size === 1 ? [...clozes][0] : undefined;
}

/** The only cloze among the selected words, if all of it is selected. */
export function clozeWithinSelection(editor: LinearEditor): string | undefined {
  const selected = editor.selection ? itemsAtRange(editor, editor.selection) : [];
  const [cloze, ...others] = new Set(selected.flatMap((item) => clozeOf(item) ?? []));
  const lengthIn = (items: readonly LinearItem[]) =>
    items.reduce((sum, item) => sum + (clozeOf(item) === cloze ? itemLength(item) : 0), 0);
  return others.length === 0 && lengthIn(selected) === lengthIn(editor.text) ? cloze : undefined;
}

/** A link would take the place of a cloze. Says so, and answers whether one is selected. */
export function refusesLink(editor: LinearEditor): boolean {
  const isRefused = editor.selection !== undefined && itemsAtRange(editor, editor.selection).some(clozeOf);
  if (isRefused) sayThatLinksHoldNoClozes();
  return isRefused;
}

function sayThatLinksHoldNoClozes(): void {
  notices().info(translate("Clozes can't be added to links."));
}

/** An empty item keeps the marks until a character is typed into it. */
function markNextTypedText(
  editor: LinearEditor,
  { start }: LinearRange,
  mark: RichTextMark,
  value: MarkValue,
  { forceRemoveAllPriorMarks }: ApplyMarkOptions,
): void {
  const item = editor.text[start.path];
  const marks = isTextItem(item) && !forceRemoveAllPriorMarks ? marksOnTextItem(item) : {};
  const next = textItem(EMPTY_ITEM_PLACEHOLDER, withMark(marks, mark, value));
  const at = pointToOffset(editor, start);
  if (isTextItem(item) && item.text === EMPTY_ITEM_PLACEHOLDER)
    replaceStretch(editor, at - start.offset, at - start.offset + 1, [next]);
  else insertNode(editor, next, start);
}

/**
 * An empty item that holds marks for what is typed next is of no use once the caret moves on: it would be a place more on its
 * way. `keepsCaretItem`: the caret stands in it still.
 */
export function dropEmptyMarks(editor: LinearEditor, { keepsCaretItem }: { keepsCaretItem: boolean }): void {
  const caret = keepsCaretItem ? editor.selection?.focus.path : undefined;
  const isLeft = (item: LinearItem, path: number) =>
    path !== caret &&
    isTextItem(item) &&
    item.text === EMPTY_ITEM_PLACEHOLDER &&
    !isWorkInProgress(item) &&
    !hintMarks.some((mark) => item[mark]);
  for (let path = editor.text.findIndex(isLeft); path >= 0; path = editor.text.findIndex(isLeft)) {
    spliceNodesAtPath(editor, path, [], 1, { dontOnChange: true });
  }
}

function markStretch(
  editor: LinearEditor,
  from: number,
  to: number,
  mark: RichTextMark,
  value: MarkValue,
  { preventMarkingVoidItems }: ApplyMarkOptions,
): void {
  const items = sliceItems(editor.text, from, to);
  if (mark === RichTextMark.CLOZE && value && items.some((item) => isLink(item))) {
    sayThatLinksHoldNoClozes();
    return;
  }
  const marked = items.map((item) =>
    preventMarkingVoidItems && !isTextItem(item) ? item : (withMark(item, mark, value) as LinearItem),
  );
  const { endedItems, endedStruck } = editor;
  const before = marked.at(-1)!;
  const isEnded = Boolean(value) && endingMarks.has(mark);
  // Also when their last words get another format.
  const isEndOfStruck = (Boolean(value) && mark === RichTextMark.STRIKETHROUGH) || endedStruck.has(before.elementId);
  if (isEnded || isEndOfStruck) {
    const last = { ...before, elementId: nextElementId() };
    marked[marked.length - 1] = last;
    if (isEnded || endedItems.has(before.elementId)) endedItems.add(last.elementId);
    if (isEndOfStruck) endedStruck.add(last.elementId);
  }
  replaceStretch(editor, from, to, marked, { caretAt: undefined });
}

/** Bold words go on while somebody types. A cloze and the like were meant as they stood. */
export const endingMarks: ReadonlySet<RichTextMark> = new Set([
  RichTextMark.CLOZE,
  RichTextMark.SUPERSCRIPT,
  RichTextMark.SUBSCRIPT,
]);

function withMark<Marked extends RichTextMarks | LinearItem>(
  item: Marked,
  mark: RichTextMark,
  value: MarkValue,
): Marked {
  const marked: Record<string, unknown> = { ...item, [mark]: value };
  if (value && (mark === RichTextMark.INLINE_LINK || mark === RichTextMark.INLINE_LINK_URL)) {
    delete marked[RichTextMark.CLOZE];
  }
  if (value && mark === RichTextMark.SUPERSCRIPT) delete marked[RichTextMark.SUBSCRIPT];
  if (value && mark === RichTextMark.SUBSCRIPT) delete marked[RichTextMark.SUPERSCRIPT];
  if (value === undefined || value === null || value === false) delete marked[mark];
  return marked as Marked;
}

export function isLink(item: LinearItem): boolean {
  return Boolean(markValueOf(item, RichTextMark.INLINE_LINK) || markValueOf(item, RichTextMark.INLINE_LINK_URL));
}

export const clozeOf = (item: LinearItem) => markValueOf(item, RichTextMark.CLOZE) as string | undefined;

export function markValueOf(item: LinearItem, mark: RichTextMark): unknown {
  return (item as unknown as Record<string, unknown>)[mark];
}

function offsetsOf(editor: LinearEditor, range: LinearRange): [from: number, to: number] {
  return [pointToOffset(editor, range.start), pointToOffset(editor, range.end)];
}

/** How many characters of whitespace end the stretch. */
function trailingWhitespace(items: readonly LinearItem[]): number {
  let count = 0;
  for (const item of items.toReversed()) {
    if (!isTextItem(item)) break;
    const kept = item.text.trimEnd().length;
    count += item.text.length - kept;
    if (kept > 0) break;
  }
  return count;
}
