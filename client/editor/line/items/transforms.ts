import type { RichTextMarks } from "#client/records/rich_text.ts";
import {
  isTextItem,
  type LinearItem,
  type LinearPoint,
  type LinearRange,
  nextElementId,
  type TextItem,
  textItem,
} from "./items.ts";
import type { LinearEditor, SetTextOptions } from "./linear_editor.ts";
import { MoveUnit } from "./move_units.ts";
import { endOfText, pointToOffset, sliceItems } from "./points.ts";
import { LinearEditorSelection } from "./selection.ts";

/** Deletes the selection, or from the caret one unit back (-1) or forward. */
export function makeDelete(editor: LinearEditor, direction: 1 | -1, unit: MoveUnit = MoveUnit.UNIT): void {
  const { selection } = editor;
  if (!selection) return;
  const range = selection.isCollapsed()
    ? selection.moveEdges(editor, direction < 0 ? -1 : 0, direction < 0 ? 0 : 1, unit)
    : selection;
  if (!range.isCollapsed() && !editor.onDelete?.(range)) deleteRange(editor, range);
}

/** Deletes what lies in the range and leaves the caret at its start. Void items stay when they are not included. */
export function deleteRange(editor: LinearEditor, range: LinearRange, includeVoidItems = true): void {
  const [from, to] = [pointToOffset(editor, range.start), pointToOffset(editor, range.end)];
  const kept = includeVoidItems ? [] : sliceItems(editor.text, from, to).filter((item) => !isTextItem(item));
  if (from < to) replaceStretch(editor, from, to, kept, { caretAt: 0 });
}

/** Replaces the selection with text, which takes the marks of the selection's start. */
export function replaceSelection(editor: LinearEditor, text: string): void {
  if (!editor.selection) return;
  const { start, end } = editor.selection;
  const [from, to] = [pointToOffset(editor, start), pointToOffset(editor, end)];
  const first = from === to ? editor.text[start.path] : sliceItems(editor.text, from, to)[0];
  replaceStretch(editor, from, to, [isTextItem(first) ? { ...first, text } : textItem(text)]);
}

/** Inserts text with the marks of the item at the point, and puts the caret after it. */
export function insertText(
  editor: LinearEditor,
  text: string,
  point: LinearPoint | undefined = editor.selection?.anchor,
  keepSelection = false,
): void {
  if (!editor.selection || !point) return;
  const item = editor.text[point.path];
  if (!isTextItem(item)) {
    insertNodes(editor, [textItem(text)], point, !keepSelection);
    return;
  }
  const offset = Math.min(point.offset, item.text.length);
  const changed = { ...item, text: item.text.slice(0, offset) + text + item.text.slice(offset) };
  const after = new LinearEditorSelection({ path: point.path, offset: offset + text.length });
  editor.setText(editor.text.with(point.path, changed), { selection: keepSelection ? editor.selection : after });
}

/** Inserts one item and puts the caret after it. */
export function insertNode(editor: LinearEditor, item: LinearItem, point?: LinearPoint): void {
  insertNodes(editor, [item], point);
}

export function insertNodes(
  editor: LinearEditor,
  items: readonly LinearItem[],
  point: LinearPoint | undefined = editor.selection?.anchor,
  selectAfter = true,
): void {
  if (!point) return;
  const at = pointToOffset(editor, point);
  replaceStretch(editor, at, at, items, { caretAt: selectAfter ? items.length : undefined });
}

/** Inserts text with exactly these marks, whatever stands around it. */
export function insertMarkedText(editor: LinearEditor, text: string, marks: RichTextMarks, point?: LinearPoint): void {
  insertNode(editor, textItem(text, marks), point);
}

export function deleteNode(editor: LinearEditor, path: number): void {
  spliceNodesAtPath(editor, path, [], 1);
}

export function replaceTextAtPath(editor: LinearEditor, path: number, text: string): void {
  setItemAttributes<TextItem>(editor, { text }, path);
}

export function spliceNodesAtPath(
  editor: LinearEditor,
  path: number,
  items: readonly LinearItem[],
  count: number,
  options?: Pick<SetTextOptions, "dontOnChange">,
): void {
  const place = (point: LinearPoint): LinearPoint => {
    if (point.path < path) return point;
    if (point.path >= path + count) return { path: point.path - count + items.length, offset: point.offset };
    return { path, offset: 0 };
  };
  const { selection } = editor;
  editor.setText(withoutRepeatedIds(editor.text.toSpliced(path, count, ...items)), {
    ...options,
    selection: selection && new LinearEditorSelection(place(selection.anchor), place(selection.focus)),
  });
}

export function setItemAttributes<Item extends LinearItem>(
  editor: LinearEditor,
  attributes: Partial<Item>,
  path: number,
): void {
  const item = editor.text[path];
  if (item) editor.setText(editor.text.with(path, { ...item, ...attributes } as LinearItem));
}

/** Selects between two absolute offsets; those past the end mean the end. */
export function setSelectionOffset(editor: LinearEditor, anchor: number, focus = anchor): void {
  editor.setSelection(editor.selectionAt(anchor, focus));
}

export function move(editor: LinearEditor, anchorSteps: number, focusSteps: number, unit: MoveUnit): void {
  if (editor.selection) editor.setSelection(editor.selection.moveEdges(editor, anchorSteps, focusSteps, unit));
}

export function moveFocusToEnd(editor: LinearEditor): void {
  editor.setSelection(new LinearEditorSelection(endOfText(editor)));
}

export function collapse(editor: LinearEditor, edge: "start" | "end"): void {
  if (editor.selection) editor.setSelection(new LinearEditorSelection(editor.selection[edge]));
}

/**
 * Puts items in place of everything between two absolute offsets, and the caret after as many of them as `caretAt` says
 * (all by default); when it is given as undefined, the selection keeps its offsets.
 */
export function replaceStretch(
  editor: LinearEditor,
  from: number,
  to: number,
  items: readonly LinearItem[],
  { caretAt }: { caretAt: number | undefined } = { caretAt: items.length },
): void {
  const before = sliceItems(editor.text, 0, from);
  const after = sliceItems(editor.text, to, Number.POSITIVE_INFINITY);
  const upToCaret = caretAt === undefined ? undefined : [...before, ...items.slice(0, caretAt)];
  editor.setText(withoutRepeatedIds([...before, ...items, ...after]), {
    selection: upToCaret && new LinearEditorSelection(endOfText({ text: upToCaret })),
  });
}

/** An item that was cut in two, or inserted twice, keeps its id in its first part only. */
function withoutRepeatedIds(items: readonly LinearItem[]): LinearItem[] {
  const seen = new Set<string>();
  return items.map((item) => {
    const isRepeated = seen.has(item.elementId);
    seen.add(item.elementId);
    return isRepeated ? { ...item, elementId: nextElementId() } : item;
  });
}
