import { hostAddressOfFile } from "#client/model/files/stored_files.ts";
import {
  isRichTextAudioItem,
  isRichTextImageItem,
  isRichTextZibReferenceItem,
} from "#client/model/rich_text/elements.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { type RichText, type RichTextItem, RichTextMark, type TextElement } from "#client/records/rich_text.ts";
import { isRecord } from "../line/input/foreign_text.ts";
import type { CopiedLine } from "./copied_lines.ts";

/** What another knowledge base needs to know of the one that lines were copied in. */
export interface LineOrigin {
  knowledgeBaseId: string;
  /** Of the notes that the lines refer to, by their ids. */
  names: Readonly<Record<string, string>>;
}

export function originOf(lines: readonly CopiedLine[], knowledgeBaseId: string): LineOrigin {
  const names: Record<string, string> = {};
  for (const item of lines.flatMap(itemsIn))
    if (isRichTextZibReferenceItem(item)) names[item._id] = richTextToString([item], { knowledgeBaseId });
  return { knowledgeBaseId, names };
}

/** Of its text, its cells, and all that stands below it. */
function itemsIn({ key, value = [], kind, children }: CopiedLine): RichTextItem[] {
  const cells = (kind?.table ?? []).flatMap((row) => row.cells.flat());
  return [...key, ...value, ...cells, ...children.flatMap(itemsIn)];
}

/** The clipboard can hold anything. */
export function isOrigin(value: unknown): value is LineOrigin {
  return (
    isRecord(value) &&
    typeof value.knowledgeBaseId === "string" &&
    isRecord(value.names) &&
    Object.values(value.names).every((name) => typeof name === "string")
  );
}

/** Lines of another knowledge base: notes that are not here are named by words, and images come from there. */
export function linesFromElsewhere(lines: readonly CopiedLine[], origin: LineOrigin): CopiedLine[] {
  return lines.map(({ key, value, kind, children }) => ({
    key: textFromElsewhere(key, origin),
    ...(value && { value: textFromElsewhere(value, origin) }),
    ...(kind && {
      kind: {
        ...kind,
        tags: kind.tags?.map(({ name }) => ({ name })),
        sidePicture: kind.sidePicture && textFromElsewhere(kind.sidePicture, origin),
        table: kind.table?.map(({ cells, ...row }) => ({
          ...row,
          cells: cells.map((cell) => (typeof cell === "string" ? cell : textFromElsewhere(cell, origin))),
        })),
      },
    }),
    children: linesFromElsewhere(children, origin),
  }));
}

/** Before the lines are there: nobody would look again for a sound that could not be played. */
export async function bringSounds(
  lines: readonly CopiedLine[],
  origin: LineOrigin,
  knowledgeBaseId: string,
): Promise<void> {
  const urls = lines.flatMap(itemsIn).flatMap((item) => (isRichTextAudioItem(item) && item.url) || []);
  if (urls.length === 0) return;
  await (await import("./foreign_sounds.ts")).copySounds(urls, origin.knowledgeBaseId, knowledgeBaseId);
}

function textFromElsewhere(text: RichText, { knowledgeBaseId, names }: LineOrigin): RichText {
  return text.map((item) => {
    if (typeof item === "string") return item;
    if (isRichTextZibReferenceItem(item)) return names[item._id] ?? "";
    if (isRichTextImageItem(item)) return { ...item, url: hostAddressOfFile(item.url, knowledgeBaseId) };
    const { [RichTextMark.INLINE_LINK]: _, ...element } = item as TextElement;
    return element;
  });
}
