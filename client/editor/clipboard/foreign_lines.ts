import { hostAddressOfFile } from "#client/model/files/stored_files.ts";
import { changeDrawingIn, drawnOn, textsOn } from "#client/model/payloads/copied_drawings.ts";
import {
  isRichTextAudioItem,
  isRichTextImageItem,
  isRichTextTextItem,
  isRichTextZibReferenceItem,
} from "#client/model/rich_text/elements.ts";
import { keyOfName, namesOfReferences } from "#client/model/rich_text/plain_text.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type TextElement,
} from "#client/records/rich_text.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { marksOnTextItem } from "../line/items/items.ts";
import type { CopiedLine } from "./copied_lines.ts";

/** What another knowledge base needs to know of the one that lines were copied in. */
export interface LineOrigin {
  knowledgeBaseId: string;
  /** Of the notes that the lines refer to, by `keyOfName`. */
  names: Readonly<Record<string, string>>;
  /** Notes that come along themselves: references to them stay as they are, until it is known which notes the copies are. */
  comingIds?: ReadonlySet<string>;
}

export function originOf(lines: readonly CopiedLine[], knowledgeBaseId: string): LineOrigin {
  const items = lines.flatMap(itemsIn);
  return originOfDrawing(items.flatMap(drawnOn), knowledgeBaseId, items);
}

export function originOfDrawing(
  drawn: readonly DrawingItem[],
  knowledgeBaseId: string,
  around: readonly RichTextItem[] = [],
): LineOrigin {
  return { knowledgeBaseId, names: namesOfReferences([...around, ...textsOn(drawn)], knowledgeBaseId) };
}

/** Of its text, its cells, and all that stands below it. */
function itemsIn({ key, value = [], kind, children }: CopiedLine): RichTextItem[] {
  const cells = (kind?.table ?? []).flatMap((row) => row.cells.flat());
  return [...key, ...value, ...(kind?.sidePicture ?? []), ...cells, ...children.flatMap(itemsIn)];
}

/** The clipboard can hold anything. */
export function isOrigin(value: unknown): value is LineOrigin {
  return (
    isObjectLike(value) &&
    typeof value.knowledgeBaseId === "string" &&
    isObjectLike(value.names) &&
    Object.values(value.names).every((name) => typeof name === "string")
  );
}

/** Lines of another knowledge base: notes that are not here are named by words, and images come from there. */
export function linesFromElsewhere(lines: readonly CopiedLine[], origin: LineOrigin): CopiedLine[] {
  // What stands within a table is looked at by nobody afterwards.
  const settled = { ...origin, comingIds: new Set<string>() };
  return lines.map(({ key, value, kind, children }) => ({
    key: textFromElsewhere(key, origin),
    ...(value && { value: textFromElsewhere(value, origin) }),
    ...(kind && {
      kind: {
        ...kind,
        tags: kind.tags?.map(({ name }) => ({ name, isCopied: true })),
        sidePicture: kind.sidePicture && textFromElsewhere(kind.sidePicture, origin),
        // Restored from one backup, both have a table of that id.
        tableId: undefined,
        table: kind.table?.map(({ cells, ...row }) => ({
          ...row,
          cells: cells.map((cell) => (typeof cell === "string" ? cell : textFromElsewhere(cell, settled))),
        })),
      },
    }),
    children: linesFromElsewhere(children, origin),
  }));
}

/** Before the lines are there: nobody would look again for a sound that could not be played, a linked file, or a photo in a drawing. */
export async function bringFiles(
  lines: readonly CopiedLine[],
  origin: LineOrigin,
  knowledgeBaseId: string,
): Promise<void> {
  const items = lines.flatMap(itemsIn);
  const sounds = items.flatMap((item) => (isRichTextAudioItem(item) && item.url) || []);
  const linked = items.flatMap((item) => (isRichTextTextItem(item) && item[RichTextMark.INLINE_LINK_URL]) || []);
  const urls = [...sounds, ...linked, ...photosIn(items.flatMap(drawnOn))];
  if (urls.length === 0) return;
  await (await import("./foreign_files.ts")).copyFiles(urls, origin.knowledgeBaseId, knowledgeBaseId);
}

/** A document on it becomes its name, and an area of a PDF is nothing without that. */
export function drawingFromElsewhere(items: readonly DrawingItem[], origin: LineOrigin): DrawingItem[] {
  return items
    .filter(({ type }) => type !== "pdf_area_highlight")
    .map((item) => {
      const text = typeof item.zibId === "string" ? [origin.names[item.zibId] ?? ""] : item.text;
      const isDocument = item.type === "document_embed";
      return {
        ...item,
        ...(text && { text: textFromElsewhere(text, origin) }),
        ...(isDocument && { type: "text", fontSize: 18, zibId: undefined }),
      };
    });
}

/** The photos among what is drawn are files of the knowledge base. */
export function photosIn(items: readonly DrawingItem[]): string[] {
  return items.flatMap(({ type, url }) => (type === "image" && typeof url === "string" ? url : []));
}

function textFromElsewhere(text: RichText, origin: LineOrigin): RichText {
  const { knowledgeBaseId, names } = origin;
  return text.map((each) => {
    if (typeof each === "string") return each;
    const item = changeDrawingIn(each, ({ items = [], itemZibIds: _, ...drawing }) => ({
      ...drawing,
      items: drawingFromElsewhere(items, origin),
    }));
    if (isRichTextZibReferenceItem(item)) {
      if (origin.comingIds?.has(item._id)) return item;
      const text = names[keyOfName(item)] ?? "";
      // It may stand in a cloze.
      const marks = text ? marksOnTextItem(item) : {};
      return Object.keys(marks).length > 0 ? { i: RichTextElementKind.TEXT, text, ...marks } : text;
    }
    if (isRichTextImageItem(item)) return { ...item, url: hostAddressOfFile(item.url, knowledgeBaseId) };
    const { [RichTextMark.INLINE_LINK]: _, ...element } = item as TextElement;
    return element;
  });
}
