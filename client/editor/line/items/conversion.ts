import { dequal } from "dequal";
import { followChange } from "#client/model/rich_text/merged_texts.ts";
import { length, substring } from "#client/model/rich_text/positions.ts";
import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type TextElement,
} from "#client/records/rich_text.ts";
import {
  isTextItem,
  isWorkInProgress,
  type LinearItem,
  nextElementId,
  type TextItem,
  textAsTyped,
  textItem,
  withoutWorkInProgress,
} from "./items.ts";
import type { LinearEditor } from "./linear_editor.ts";
import { sliceItems } from "./points.ts";

/**
 * What an editor shows of a stored text. A query that was being typed when the program ended became part of the text:
 * it is ordinary text now.
 */
export function richTextToLinearEditorText(richText: RichText | undefined): LinearItem[] {
  return (richText ?? []).map((item) => {
    if (typeof item === "string") return textItem(item);
    const linear = { ...item, elementId: nextElementId() };
    return isWorkInProgress(linear) ? withoutWorkInProgress(linear) : linear;
  });
}

/**
 * The text to store. It leaves out what exists only while somebody is typing: a command that begins its row, placeholders,
 * items that are still empty. What is typed into an open search, or behind text, stays as plain text.
 */
export function linearEditorTextToRichText(items: readonly LinearItem[]): RichText {
  const richText: RichTextItem[] = [];
  for (const item of items) {
    const stored = isTextItem(item) ? storedText(item) : storedFields(item);
    if (stored === undefined || (item.i === RichTextElementKind.LATEX && !item.text.trim())) continue;
    const joined = joinTexts(richText.at(-1), stored);
    if (joined === undefined) richText.push(stored);
    else richText[richText.length - 1] = joined;
  }
  return richText;
}

/** The selection in the text to store, where the signs count that have opened a search. */
export function storedSelectionOffsets(editor: LinearEditor): { anchor: number; focus: number } | undefined {
  const selected = editor.selectionOffsets();
  if (!editor.text.some(isWorkInProgress)) return selected;
  const stored = (offset: number) => length(linearEditorTextToRichText(sliceItems(editor.text, 0, offset)));
  return selected && { anchor: stored(selected.anchor), focus: stored(selected.focus) };
}

/**
 * What an editor shows of a text that was changed elsewhere while somebody searches in the line: the words of the search stay one. Nothing
 * without a search, or when the change has met it.
 */
export function itemsAroundSearch(shown: readonly LinearItem[], text: RichText): LinearItem[] | undefined {
  const path = shown.findIndex(isWorkInProgress);
  if (path < 0) return undefined;
  const before = linearEditorTextToRichText(shown);
  const endOf = (count: number) => length(linearEditorTextToRichText(shown.slice(0, count)));
  const [from, to] = [endOf(path), endOf(path + 1)];
  // A command that begins its row is no part of the text, and goes with what undo takes back.
  if (from === to) return undefined;
  const [start, end] = [followChange(before, text, from), followChange(before, text, to)];
  if (!dequal(substring(text, start, end), substring(before, from, to))) return undefined;
  const [left, right] = [substring(text, 0, start), substring(text, end)].map(richTextToLinearEditorText);
  return [...left!, shown[path]!, ...right!];
}

function storedText(item: TextItem): RichTextItem | undefined {
  if (item.workInProgressSlashCommand && !item.openedBy) return undefined;
  const text = textAsTyped(item);
  if (text === "" && !item[RichTextMark.CODE]) return undefined;
  const element: TextElement = { ...storedFields(withoutWorkInProgress(item)), text };
  return Object.keys(element).length === 2 ? text : element;
}

function storedFields<Item extends LinearItem>(item: Item): Item {
  const fields: Partial<Item & { decorations?: unknown }> = { ...item };
  delete fields.elementId;
  delete fields.decorations;
  return fields as Item;
}

/** One item for two texts that look the same; nothing when they must stay apart. */
function joinTexts(before: RichTextItem | undefined, next: RichTextItem): RichTextItem | undefined {
  if (typeof before === "string") return typeof next === "string" ? before + next : undefined;
  if (before?.i !== "m" || typeof next === "string" || next.i !== "m") return undefined;
  return dequal({ ...before, text: "" }, { ...next, text: "" })
    ? { ...next, text: before.text + next.text }
    : undefined;
}
