import { RichTextMark } from "#client/records/rich_text.ts";
import { clozesIn } from "./hints.ts";
import { isTextItem, isWithoutText, type LinearItem } from "./items.ts";
import type { LinearEditor } from "./linear_editor.ts";
import { clozeOf, isLink, markValueOf } from "./marks.ts";
import { insertMarkedText, replaceSelection } from "./transforms.ts";

/**
 * Links and clozes stay as they were made, unless their letters are just being corrected: what is written right before or behind them
 * is no part of them.
 */
export function isBesideEnded(editor: LinearEditor): boolean {
  const { correctedId, endedItems, selection, text } = editor;
  if (!selection?.isCollapsed()) return false;
  const { path, offset } = selection.anchor;
  const item = text[path];
  if (!isTextItem(item) || isWithoutText(item) || item.elementId === correctedId) return false;
  const whole = wholeOf(item);
  if (offset === 0) return whole !== undefined && whole !== wholeOf(text[path - 1]);
  if (offset < item.text.length || (whole !== undefined && whole === wholeOf(text[path + 1]))) return false;
  // The part with which it ended may have been cut since, by a format for some of its words.
  const isPart = (each: LinearItem) =>
    each === item || (whole !== undefined && wholeOf(each) === whole && !isRaised(each));
  // Struck words of a cloze go on with it, if that does.
  if (clozeOf(item) === undefined && isBehindStruck(editor)) return true;
  return isLink(item) || text.some((each) => isPart(each) && endedItems.has(each.elementId));
}

/** These have an end of their own, also in a cloze that is still being written. */
const isRaised = (item: LinearItem): boolean =>
  [RichTextMark.SUBSCRIPT, RichTextMark.SUPERSCRIPT].some((mark) => markValueOf(item, mark));

/** What all parts of a cloze or a link have, also the bold ones. */
const wholeOf = (item: LinearItem | undefined): unknown =>
  item &&
  (clozeOf(item) ?? markValueOf(item, RichTextMark.INLINE_LINK) ?? markValueOf(item, RichTextMark.INLINE_LINK_URL));

/** In place of the selection, with the marks of the text there as far as they go on. */
export function typeText(editor: LinearEditor, text: string): void {
  if (isBesideEnded(editor)) typeBesideEnded(editor, text);
  else if (editor.selection?.isCollapsed()) replaceSelection(editor, text);
  else typeOverSelection(editor, text);
}

/** Whoever writes the last words of a cloze or a link anew goes on within it. */
export function typeOverSelection(editor: LinearEditor, text: string): void {
  replaceSelection(editor, text);
  const item = editor.selection && editor.text[editor.selection.anchor.path];
  if (wholeOf(item) !== undefined) editor.correctedId = item!.elementId;
  goOnWithStruckWords(editor);
}

/** They had ended. Somebody writes over them, or has switched the format on again behind them. */
export function goOnWithStruckWords(editor: LinearEditor): void {
  const item = editor.selection?.isCollapsed() ? editor.text[editor.selection.anchor.path] : undefined;
  if (isStruck(item)) editor.correctedId = item!.elementId;
}

const isStruck = (item: LinearItem | undefined): boolean =>
  item !== undefined && Boolean(markValueOf(item, RichTextMark.STRIKETHROUGH));

/** Of words that were struck out, and not of those that are struck while they are written. */
export function isBehindStruck({ correctedId, endedStruck, selection, text }: LinearEditor): boolean {
  if (!selection?.isCollapsed()) return false;
  const { path, offset } = selection.anchor;
  const item = text[path];
  const isAtEnd = isTextItem(item) && offset === item.text.length && isStruck(item) && !isStruck(text[path + 1]);
  return isAtEnd && item.elementId !== correctedId && endedStruck.has(item.elementId);
}

/** `kept` goes on, if it is there. */
export function typeBesideEnded(editor: LinearEditor, text: string, kept?: RichTextMark): void {
  const { CLOZE, INLINE_LINK, INLINE_LINK_URL, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT } = RichTextMark;
  const marks = editor.activeMarksAtLocation();
  for (const mark of [CLOZE, INLINE_LINK, INLINE_LINK_URL, SUBSCRIPT, SUPERSCRIPT]) delete marks[mark];
  if (kept !== STRIKETHROUGH && isBehindStruck(editor)) delete marks[STRIKETHROUGH];
  insertMarkedText(editor, text, marks);
}

/**
 * The clozes and struck words of a text that comes from elsewhere are finished. A hint has to stand right behind its cloze, which stays
 * open there.
 */
export function endClozes(editor: LinearEditor, shownBefore: readonly LinearItem[] = []): void {
  const { endedItems, endedStruck, text } = editor;
  const known = new Set(shownBefore.map(({ elementId }) => elementId));
  for (const { last } of clozesIn(text)) {
    const [item, next] = [text[last]!, text[last + 1]];
    const hasHint = isTextItem(next) && next[RichTextMark.CLOZE_HINT];
    if (!hasHint && !known.has(item.elementId)) endedItems.add(item.elementId);
  }
  const isEndOfStruck = (item: LinearItem, at: number) => isStruck(item) && !isStruck(text[at + 1]);
  for (const item of text.filter(isEndOfStruck)) if (!known.has(item.elementId)) endedStruck.add(item.elementId);
}
