import type { RichText } from "#client/records/rich_text.ts";
import { richTextToString } from "../rich_text/plain_text.ts";

/** In pixels, of a usual letter and of what stands around the text of a cell. */
const LETTER = 7.5;
const PADDING = 26;
const NARROWEST = 80;
/** More than that is easier to read in several rows. */
const WIDEST = 420;
/** Of a document in a usual window. */
const PAGE = 700;

/** For a new table, which nobody can measure yet: as wide as its texts, as far as the page has room. */
export function widthsOfTexts(
  rows: readonly (readonly (string | RichText)[])[],
  count: number,
  knowledgeBaseId?: string,
): number[] {
  const wanted = Array.from({ length: count }, (_, column) => {
    const lengths = rows.flatMap((cells) => {
      const cell = cells[column] ?? "";
      const text = typeof cell === "string" ? cell : richTextToString(cell, { knowledgeBaseId });
      return text.split("\n").map((row) => row.length);
    });
    return Math.min(WIDEST, Math.max(NARROWEST, Math.ceil(Math.max(0, ...lengths) * LETTER + PADDING)));
  });
  const total = wanted.reduce((sum, width) => sum + width, 0);
  const scale = Math.min(1, PAGE / total);
  return wanted.map((width) => Math.max(NARROWEST, Math.floor(width * scale)));
}
