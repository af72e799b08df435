import { RichTextMark } from "#client/records/rich_text.ts";
import { isBehindStruck, isBesideEnded, typeText } from "../items/ended_marks.ts";
import {
  EMPTY_ITEM_PLACEHOLDER,
  isTextItem,
  isWithoutText,
  type LinearItem,
  type LinearPoint,
  marksOnTextItem,
} from "../items/items.ts";
import { pointToOffset } from "../items/points.ts";
import { LinearEditorSelection } from "../items/selection.ts";
import { deleteRange, insertMarkedText, makeDelete, replaceSelection } from "../items/transforms.ts";
import type { LineEditor } from "../line_editor.ts";

const markByInputType: Readonly<Record<string, RichTextMark>> = {
  formatBold: RichTextMark.BOLD,
  formatItalic: RichTextMark.ITALIC,
  formatUnderline: RichTextMark.UNDERLINE,
};

/**
 * The browser types plain characters within one text by itself, and an input method everything; the editor reads the
 * element afterwards. Whatever could join, split or remove elements is done on the items instead.
 */
export function handleBeforeInput(line: LineEditor, event: InputEvent): void {
  if (line.isComposing || event.inputType.includes("Composition")) return;
  line.captureSelection();
  const { selection } = line.core;
  if (!selection) return;
  const isDeleting = event.inputType.startsWith("delete");
  // What was typed a moment ago and goes now would be in no step for undo.
  if (!selection.isCollapsed() || (isDeleting && !line.isDeleting) || event.inputType === "insertReplacementText")
    line.endTyping();
  line.isDeleting = isDeleting;
  const isHandled =
    line.offer((plugin) => plugin.onBeforeInput?.(event)) ||
    (event.inputType === "insertText" &&
      event.data !== null &&
      line.offer((plugin) => plugin.onBeforeInputText?.(event, { data: event.data!, browserSelection: selection })));
  if (isHandled || !isLeftToBrowser(line, event)) event.preventDefault();
  if (!isHandled && event.defaultPrevented) applyInput(line, event);
}

function isLeftToBrowser(line: LineEditor, event: InputEvent): boolean {
  const { selection, text } = line.core;
  if (event.inputType !== "insertText" || !event.data || !selection?.isCollapsed()) return false;
  const { path, offset } = selection.anchor;
  const item = text[path];
  if (!isTextItem(item) || isWithoutText(item) || item.text.endsWith("\n") || isBesideEnded(line.core)) return false;
  // At the edge between two texts the browser chooses freely in which of them it types.
  return (offset > 0 || path === 0) && (offset < item.text.length || path === text.length - 1);
}

function applyInput(line: LineEditor, event: InputEvent): void {
  const { inputType } = event;
  const mark = markByInputType[inputType];
  if (mark) line.commands.toggleMark(mark);
  else if (inputType === "historyUndo") line.undo();
  else if (inputType === "historyRedo") line.redo();
  else if (inputType === "insertText" && event.data) typeText(line.core, event.data);
  else if (inputType === "insertLineBreak" || inputType === "insertParagraph") breakLine(line);
  else if (inputType === "insertReplacementText") replaceWord(line, event);
  else if (inputType.startsWith("delete")) deleteByInput(line, event);
}

/** An input method has delivered these signs. They mean what they mean when they are typed one by one, and words between them nothing. */
export function typeSigns(line: LineEditor, signs: string): void {
  for (const data of signs) {
    const event = new InputEvent("beforeinput", { inputType: "insertText", data });
    const typed = { data, browserSelection: line.core.selection! };
    const isWord = /[\p{L}\p{N}、]/u.test(data);
    if (isWord || !line.offer((plugin) => plugin.onBeforeInputText?.(event, typed))) typeText(line.core, data);
  }
}

function breakLine(line: LineEditor): void {
  typeText(line.core, "\n");
  requestAnimationFrame(() => line.scrollIfFocusPointCovered());
}

function deleteByInput(line: LineEditor, event: InputEvent): void {
  const { core } = line;
  const direction = event.inputType.endsWith("Forward") ? 1 : -1;
  // Who deletes what stands behind struck words doesn't correct those.
  if (direction < 0 || !isBehindStruck(core)) core.correctedId = core.text[core.selection!.anchor.path]?.elementId;
  if (!core.selection!.isCollapsed()) {
    makeDelete(core, direction);
    return;
  }
  const { path, offset } = core.selection!.anchor;
  const caret = pointToOffset(core, { path, offset });
  if (direction < 0 ? caret === 0 : caret === core.length) {
    line.inputs.tryMergeWithRelative?.(direction);
    return;
  }
  const { text } = core;
  // How far a word or a line reaches is the platform's custom.
  const target = /^deleteContent/.test(event.inputType) ? undefined : targetRange(line, event);
  if (target && !target.isCollapsed()) deleteRange(core, target);
  else makeDelete(core, direction);
  if (direction < 0 && core.selectionOffsets()!.focus === caret - offset) goOnWithMarks(line, text, path);
}

/** Whoever takes back the first letters of a cloze, or of bold words, writes them anew: no mark may end or begin there. */
function goOnWithMarks(line: LineEditor, before: readonly LinearItem[], path: number): void {
  const { core } = line;
  const item = before[path];
  if (!isTextItem(item) || isWithoutText(item) || core.text.some(({ elementId }) => elementId === item.elementId))
    return;
  const marks = marksOnTextItem(item);
  if (Object.keys(marks).length === 0 && !isTextItem(before[path - 1])) return;
  insertMarkedText(core, EMPTY_ITEM_PLACEHOLDER, marks);
  core.correctedId = core.text[core.selection!.anchor.path].elementId;
}

/** The spell checker's suggestion takes the place of one word. */
function replaceWord(line: LineEditor, event: InputEvent): void {
  const { core } = line;
  const target = targetRange(line, event) ?? core.selection!;
  const text = event.data ?? event.dataTransfer?.getData("text/plain");
  if (!text || target.isCollapsed() || !isWithinOneText(line, target.start, target.end)) return;
  core.setSelection(target);
  replaceSelection(core, text);
}

function isWithinOneText(line: LineEditor, start: LinearPoint, end: LinearPoint): boolean {
  return start.path === end.path && isTextItem(line.core.text[start.path]);
}

function targetRange(line: LineEditor, event: InputEvent): LinearEditorSelection | undefined {
  const range = event.getTargetRanges()[0];
  if (!range) return undefined;
  const selection = line.view.selectionOf(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
  if (!selection) return undefined;
  // A word's end may be given as the start of the empty leaf after it.
  const { start, end } = selection;
  const isHanging = end.path === start.path + 1 && end.offset === 0;
  return isHanging
    ? new LinearEditorSelection(start, { path: start.path, offset: Number.POSITIVE_INFINITY })
    : selection;
}
