/*
 * Turns the lines of a draft into what a card may show while it is pending. `linesOnCard` walks
 * down the children and the table cells, `textOnCard` loads the notes that a text refers to, and
 * `itemOnCard` then decides on each item by itself. Own files and the images in the list stay,
 * other addresses become links.
 */
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs, richTextToString } from "#client/model/rich_text/plain_text.ts";
import { shownText, zibTexts } from "#client/model/rich_text/zib_texts.ts";
import type { TableRowText } from "#client/model/tables/new_tables.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isOwnFile, linkTo } from "./draft_lines.ts";

/**
 * Lines as a card shows them before any press. The model has chosen the notes in them: what loads from the web, also in the name of
 * a note, would tell there which ones. So it stands as a link, or as words.
 */
export async function linesOnCard(lines: readonly CopiedLine[], images: readonly string[]): Promise<CopiedLine[]> {
  // Each line is copied, and only the replaced fields differ, so the lines that would be saved are
  // left untouched. Children go through the same steps at every depth.
  return Promise.all(
    lines.map(async ({ kind, ...line }) => ({
      ...line,
      ...(kind && { kind: { ...kind, ...(kind.table && { table: await tableOnCard(kind.table, images) }) } }),
      key: await textOnCard(line.key, images),
      ...(line.value && { value: await textOnCard(line.value, images) }),
      children: await linesOnCard(line.children, images),
    })),
  );
}

/**
 * A cell may be one item or a list of them, and `[cell].flat()` makes a list of both: "Fe" becomes
 * ["Fe"].
 */
const tableOnCard = (rows: readonly TableRowText[], images: readonly string[]): Promise<TableRowText[]> =>
  Promise.all(
    rows.map(async (row) => ({
      ...row,
      cells: await Promise.all(row.cells.map((cell) => textOnCard([cell].flat(), images))),
    })),
  );

export async function textOnCard(text: RichText, images: readonly string[]): Promise<RichText> {
  // Has to finish first: `itemOnCard` looks up names without waiting, and a name not yet loaded
  // could not be checked for images.
  await loadReferencedZibs(text);
  return text.map((item) => itemOnCard(item, images));
}

function itemOnCard(item: RichTextItem, images: readonly string[]): RichTextItem {
  if (typeof item === "string") return item;
  switch (item.i) {
    case RichTextElementKind.IMAGE: {
      // What covers it may hold further ones.
      const { drawing: _, drawingData: { bounds } = {}, ...image } = item;
      // Only `bounds` is kept of the drawing data, so a cropped picture stays cropped, while
      // whatever else lies on it is dropped.
      const seen = bounds ? { ...image, drawingData: { bounds } } : image;
      return isOwnFile(item.url) || images.includes(item.url) ? seen : linkTo(item.url);
    }
    // The list of allowed addresses holds for images only. A sound from the web becomes a link
    // even if its address is in it.
    case RichTextElementKind.AUDIO:
      return !item.url || isOwnFile(item.url) ? item : linkTo(item.url);
    case RichTextElementKind.DRAWING:
      return richTextToString([item]);
    case RichTextElementKind.ZIB: {
      // A reference whose name is not found, or has no image, stays a reference. Otherwise the
      // name is written out as text, and the id moves into the link mark, so it still leads to the
      // note.
      const name = shownText(zibTexts().find(item._id, currentKnowledgeBaseId()), item.aliasId);
      if (!name?.some(isRichTextImageItem)) return item;
      return { i: RichTextElementKind.TEXT, text: richTextToString([item]), [RichTextMark.INLINE_LINK]: item._id };
    }
    default:
      return item;
  }
}
