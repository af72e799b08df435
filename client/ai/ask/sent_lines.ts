import "#client/model/portals/outline_text.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import type { ImportOptions } from "#client/editor/clipboard/import_options.ts";
import type { LineKind } from "#client/editor/clipboard/line_kind.ts";
import { findNamedNotes, settleText } from "#client/editor/clipboard/line_writing.ts";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { isNamedText, namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import { replaceZibText } from "#client/editor/line/zib_text_cache.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { textOfItem, withText } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { changedLine, changesOfLine, type SentLine } from "./kept_marks.ts";

/** By a bare file name only. */
const storedPicture = /!\[([^\]\n]*)\]\((%LOCAL_FILE%[^\s/\\()%?#]+)\)/g;
/** Signs for private use: no text has them, and no rule of Markdown knows them. */
const placeholder = /\uE002(\d+)\uE003/;

/**
 * The lines of a text that a model has written. It was shown pictures of notes by the names of their files, and may repeat them. Pasted
 * texts may not: a web page could name stored files so.
 */
export async function linesOfModel(text: string, options: ImportOptions = {}): Promise<CopiedLine[]> {
  const pictures: { source: string; image: ImageElement }[] = [];
  const marked = text.replace(storedPicture, (source, title, url) => {
    const image: ImageElement = { i: RichTextElementKind.IMAGE, url, ...(title && { title }) };
    return `\uE002${pictures.push({ source, image }) - 1}\uE003`;
  });
  if (pictures.length === 0) return textToLineTree(text, options);
  const itemsOf = (item: RichTextItem): RichTextItem[] => {
    const parts = textOfItem(item)?.split(placeholder) ?? [];
    if (parts.length < 2) return [item];
    const isCode = typeof item === "object" && (RichTextMark.CODE in item || RichTextMark.INLINE_CODE in item);
    const pictureAt = (number: string) => pictures[Number(number)] ?? { source: "", image: "" };
    if (isCode) return [withText(item, parts.map((part, i) => (i % 2 ? pictureAt(part).source : part)).join(""))];
    return parts.flatMap((part, i) => (i % 2 ? pictureAt(part).image : part ? withText(item, part) : []));
  };
  const lines = await textToLineTree(marked, options);
  return lines.map((line) => withTexts(line, (items) => items.flatMap(itemsOf)));
}

/** All texts of it and below it changed in the same way, those of footnotes and cells too. */
export function withTexts(
  { key, value, children, kind, ...line }: CopiedLine,
  change: (text: RichText) => RichText,
): CopiedLine {
  const changeKind = ({ footnotes, table, ...others }: LineKind): LineKind => ({
    ...others,
    ...(footnotes && { footnotes: footnotes.map((footnote) => ({ ...footnote, key: change(footnote.key) })) }),
    ...(table && { table: table.map((row) => ({ ...row, cells: row.cells.map((cell) => change([cell].flat())) })) }),
  });
  return {
    ...line,
    ...(kind && { kind: changeKind(kind) }),
    key: change(key),
    ...(value && { value: change(value) }),
    children: children.map((child) => withTexts(child, change)),
  };
}

export interface SentText extends SentLine {
  /** Where it was ticked, or is no longer. */
  todo?: "open" | "done";
}

/** As `readSharedOutline` shows it. */
export async function markdownOfLine(zib: ZibObject): Promise<string> {
  await loadReferencedZibs(zib.getText(), zib.owner);
  const options = { filterZib: () => false, hidesZib: hidesPrivate(zib.owner) };
  // The bullet belongs to the outline.
  return zib.portalContext(zib._id).buildCopyMarkdown(options).text.replace(/^- /, "");
}

interface ReadingOptions {
  read?(text: string): Promise<readonly CopiedLine[]>;
  /** What the model was shown, where the line may have changed since. */
  markdown?: string;
}

/** What a model has sent in the place of a line. Nothing for several lines, unless that line has breaks itself. */
export async function readSentLine(
  zib: ZibObject,
  text: string,
  { read = linesOfModel, markdown }: ReadingOptions = {},
): Promise<SentText | undefined> {
  const own = markdown ?? (await markdownOfLine(zib));
  // The bullet may be sent or not. Other signs behind it belong to the line.
  const isWithBullet = text.startsWith(own.startsWith("- ") ? "- - " : "- ");
  const [shown, sent] = [rowsOf(await read(own)), rowsOf(await read(isWithBullet ? text.slice(2) : text))];
  const hasBreaks = zib.getText().some((item) => textOfItem(item)?.includes("\n"));
  if (sent.length === 0 || (sent.length > 1 && !hasBreaks)) return undefined;
  const todo = sent[0]!.kind?.todo;
  const isOther = todo !== undefined && todo !== shown[0]?.kind?.todo;
  return { shown: inOne(shown), sent: inOne(sent), ...(isOther && { todo }) };
}

const rowsOf = (lines: readonly CopiedLine[]): CopiedLine[] =>
  lines.flatMap((line) => [line, ...rowsOf(line.children)]);

const inOne = (rows: readonly CopiedLine[]): RichText =>
  rows.flatMap(({ key, kind, value }, i) => [
    ...(i > 0 ? ["\n"] : []),
    ...key,
    ...(value ? [` ${kind?.cardDelimiter ?? ">>"} `, ...value] : []),
  ]);

/** The line keeps what the model was not shown, and what was typed meanwhile. One step for undo. */
export async function writeSentLine(name: string, zib: ZibObject, line: SentText): Promise<void> {
  const options = { knowledgeBaseId: zib.owner, readsCards: true };
  const nameOf = (item: RichTextItem) => (isNamedText(item) ? JSON.stringify(item) : item);
  const added = new Set<RichTextItem>();
  const remember = (item: RichTextItem) => {
    added.add(nameOf(item));
    return item;
  };
  const { key, value } = zib;
  changesOfLine({ key: key ?? [], ...(value && { value }) }, line, { ...options, settle: remember });
  // What stands in the line already makes no notes: a link would get one for its page, and a recording one for its file.
  const unsettled = line.sent.filter((item) => added.has(nameOf(item)));
  await findNamedNotes(namesIn([{ key: unsettled, children: [] }]), zib.owner);
  await writeGuarantee(name, async () => {
    const settled = await settleText(unsettled, options);
    const found = new Map(unsettled.map((item, i) => [nameOf(item), settled[i]!]));
    const settle = (item: RichTextItem) => found.get(nameOf(item)) ?? (isNamedText(item) ? item.text : item);
    let sign: string | undefined;
    await replaceZibText(zib._id, (present) => {
      const change = changesOfLine(present, line, { ...options, settle });
      sign = change.sign;
      return changedLine(present, change);
    });
    if (sign) await zib.setDelimiterInfo(sign);
    if (line.todo) await zib.setTodoStatus(line.todo === "done" ? "Finished" : "Unfinished");
  });
}

/** For a plugin, which is shown nothing but the words of a line. The user may be typing there. */
export const changeWords = (zib: ZibObject, { sent, shown }: { shown: string; sent: string }): Promise<void> =>
  openLines().rewrite(zib, ({ key, ...back }) => {
    const isAsShown = key.every((item) => typeof item === "string") && key.join("") === shown;
    if (isAsShown) return { ...back, key: sent ? [sent] : [] };
    const options = { knowledgeBaseId: zib.owner, readsCards: false };
    return { ...back, ...changedLine({ key }, changesOfLine({ key }, { shown: [shown], sent: [sent] }, options)) };
  });
