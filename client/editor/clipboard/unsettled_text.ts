import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { hasStrokes } from "#client/model/payloads/copied_drawings.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { notesInTable } from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  type RichTextMarks,
  type TextElement,
} from "#client/records/rich_text.ts";
import type { LineText } from "../line/needs.ts";
import type { CopiedLine } from "./copied_lines.ts";

/** Stands for a reference until its note is found, or made. */
export interface NamedText extends TextElement {
  refersTo: string;
  /** The words stay and become a link: to the note of that name, or to the note that stands for that address. */
  becomes?: "linkedWords" | "address";
}

export function namedText(
  text: string,
  marks: RichTextMarks,
  refersTo: string,
  becomes?: NamedText["becomes"],
): NamedText {
  return { i: RichTextElementKind.TEXT, text, ...marks, refersTo, ...(becomes && { becomes }) };
}

export function isNamedText(item: RichTextItem): item is NamedText {
  return typeof item !== "string" && "refersTo" in item;
}

/** Whether a pasted text names notes that must be found first, or carries whole images in their addresses. */
export function hasUnsettledParts({ key, value }: LineText): boolean {
  return isUnsettledText(key) || isUnsettledText(value ?? []);
}

export function isUnsettledText(richText: RichText): boolean {
  return richText.some((item) => isNamedText(item) || addressOfImageItem(item).startsWith("data:"));
}

/** The addresses of images that lie on other computers. */
export function webImagesIn({ key, value = [] }: LineText): string[] {
  return [...key, ...value].map(addressOfImageItem).filter((url) => /^(https?|local):/i.test(url));
}

/** The same for each cell that has some. */
export async function webImagesInTable(table: ZibObject): Promise<{ zibId: string; urls: string[] }[]> {
  const notes = await notesInTable(table);
  const images = notes.map(({ _id, key, value }) => ({
    zibId: _id,
    urls: webImagesIn({ key: key ?? [], value: value ?? [] }),
  }));
  return images.filter(({ urls }) => urls.length > 0);
}

/** The addresses of images that are files of the knowledge base, and whose words nobody has read yet. */
export function unreadImagesIn({ key, value = [] }: LineText): string[] {
  return [...key, ...value].flatMap((item) =>
    isRichTextImageItem(item) && nameOfStoredFile(item.url) !== undefined && !item.textData ? item.url : [],
  );
}

/** Whether something is drawn on its pictures that has to come to lie on notes of this line. */
export const hasLinkedDrawings = ({ key, value = [] }: LineText): boolean => hasStrokes([...key, ...value]);

/** The notes that lines refer to and are tagged with by their names. */
export function namesIn(lines: readonly CopiedLine[]): string[] {
  return lines.flatMap(({ key, value = [], kind, children }) => [
    ...[...key, ...value, ...(kind?.table ?? []).flatMap(({ cells }) => cells.flat())].flatMap((item) =>
      isNamedText(item) && item.becomes !== "address" ? item.refersTo : [],
    ),
    ...(kind?.tags ?? []).flatMap(({ id, name, parentId }) => (id || parentId ? [] : name)),
    ...namesIn(children),
  ]);
}

function addressOfImageItem(item: RichTextItem): string {
  return typeof item !== "string" && item.i === RichTextElementKind.IMAGE ? item.url : "";
}
