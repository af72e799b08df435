import { linesOfModel, withTexts } from "#client/ai/ask/sent_lines.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { isRichTextImageItem, isRichTextTextItem } from "#client/model/rich_text/elements.ts";
import {
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { isUserFileUrl } from "#client/storage/backend/backend_request.ts";

/** As references stand in a draft, once the numbers of the conversation are ids again. */
const reference = /\[\[([^\]\n]*)\]\]\(\/doc\/([\w.-]+)\)/g;
/** Signs for private use: no text has them, and no rule of Markdown knows them. */
const placeholder = /\uE000(\d+)\uE001/;

interface DraftSurroundings {
  /** Those that the conversation has brought along. Showing any other one tells its host, each time the note is shown. */
  images: readonly string[];
  /** Own ones as notes show them, without what was cut off. */
  pictures?: readonly ImageElement[];
  /** Each row is a line else, as it must be in the place of one. */
  hasTables?: boolean;
  /** A reference to what is not there becomes its label. */
  isNote(zibId: string): Promise<boolean>;
}

/** References become signs that nothing takes for Markdown. */
async function markReferences(text: string, isNote: DraftSurroundings["isNote"]) {
  const named = [...new Set([...text.matchAll(reference)].map(([, , zibId]) => zibId!))];
  const areNotes = await Promise.all(named.map(isNote));
  const zibIds = named.filter((_, i) => areNotes[i]);
  const marked = text.replace(reference, (_, label, zibId) =>
    zibIds.includes(zibId) ? `\uE000${zibIds.indexOf(zibId)}\uE001` : label,
  );
  return { marked, zibIds };
}

/** What the agent wrote into a cell. */
export async function textOfCell(text: string, isNote: DraftSurroundings["isNote"]): Promise<RichText> {
  const { marked, zibIds } = await markReferences(text, isNote);
  return richTextOfReply(marked).flatMap((item) => settleItem(item, zibIds, []));
}

/** The lines of a text that the agent wrote. */
export async function linesOfDraft(
  markdownText: string,
  { hasTables = true, images, isNote, pictures = [] }: DraftSurroundings,
): Promise<CopiedLine[]> {
  const { marked, zibIds } = await markReferences(markdownText, isNote);
  const asShown = (item: RichTextItem) =>
    (isRichTextImageItem(item) && pictures.find(({ url }) => url === item.url)) || item;
  const settle = (text: RichText): RichText => text.flatMap((item) => settleItem(item, zibIds, images)).map(asShown);
  const lines = await linesOfModel(marked.replace(/(\S) ?===[ \t]*$/gm, "$1 >>="), { hasTables });
  return lines.map((line) => withTexts(line, settle));
}

/** The addresses of all images in it. */
export async function imagesOfDraft(markdownText: string): Promise<string[]> {
  const textsOf = ({ key, value = [], kind, children }: CopiedLine): RichText[] => [
    ...[key, value, ...(kind?.footnotes ?? []).map((footnote) => footnote.key)],
    ...children.flatMap(textsOf),
  ];
  const items = (await textToLineTree(markdownText)).flatMap(textsOf).flat();
  return [...new Set(items.filter(isRichTextImageItem).map(({ url }) => url))];
}

export const isOwnFile = (url: string): boolean =>
  url.startsWith(LOCAL_FILE_PLACEHOLDER) || url.startsWith("data:image/") || isUserFileUrl(url);

function settleItem(item: RichTextItem, zibIds: readonly string[], images: readonly string[]): RichTextItem[] {
  if (typeof item !== "string" && item.i === RichTextElementKind.IMAGE) {
    // What covers an image may hold further ones.
    const { drawing: _, ...image } = item;
    return isOwnFile(item.url) || images.includes(item.url) ? [image] : [linkTo(item.url)];
  }
  const text = typeof item === "string" ? item : isRichTextTextItem(item) ? item.text : undefined;
  const found = text === undefined ? null : placeholder.exec(text);
  if (text === undefined || !found) return [item];
  const part = (words: string): RichTextItem[] => {
    if (words === "") return [];
    return [typeof item === "string" ? words : ({ ...item, text: words } as RichTextItem)];
  };
  const rest = part(text.slice(found.index + found[0].length));
  return [
    ...part(text.slice(0, found.index)),
    { i: RichTextElementKind.ZIB, _id: zibIds[Number(found[1])]! },
    ...rest.flatMap((each) => settleItem(each, zibIds, images)),
  ];
}

export function linkTo(url: string): RichTextItem {
  if (!/^https?:\/\//i.test(url)) return "";
  return { i: RichTextElementKind.TEXT, text: url, [RichTextMark.INLINE_LINK_URL]: url };
}
