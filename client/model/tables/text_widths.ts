import type { RichText } from "#client/records/rich_text.ts";
import { richTextToString } from "../rich_text/plain_text.ts";

/** In pixels, of a usual letter and of what stands around the text of a cell. */
const LETTER = 7.5;
const PADDING = 26;
const NARROWEST = 80;
/** Of headings, which are bold, and of the widest letters. */
const LETTER_OF_WORD = 10;
/** What is longer, such as an address, is none that people read. */
const WIDEST_WORD = 160;
/** More than that is easier to read in several rows. */
const WIDEST = 420;
/** Of a document in a usual window. */
const PAGE = 692;

/**
 * For a new table, which nobody can measure yet: as wide as its texts, as far as the page has room, and not narrower than their words.
 * Where the page has no room for these, the table is moved sideways.
 */
export function widthsOfTexts(
  rows: readonly (readonly (string | RichText)[])[],
  count: number,
  knowledgeBaseId?: string,
): number[] {
  const columns = Array.from({ length: count }, (_, column) =>
    rows.map((cells) => {
      const cell = cells[column] ?? "";
      return typeof cell === "string" ? cell : richTextToString(cell, { knowledgeBaseId });
    }),
  );
  const wanted = columns.map((texts) => Math.min(WIDEST, widthOf(texts, "\n", LETTER)));
  const scale = Math.min(1, PAGE / sumOf(wanted));
  const widths = wanted.map((width) => Math.max(NARROWEST, Math.floor(width * scale)));

  const ofWords = columns.map((texts) => Math.min(WIDEST_WORD, widthOf(texts, /[\s-]/, LETTER_OF_WORD)));
  if (sumOf(ofWords) > PAGE) return widths.map((width, i) => Math.max(width, ofWords[i]!));
  const spare = widths.map((width, i) => Math.max(0, width - ofWords[i]!));
  const lacking = Math.max(0, sumOf(widths.map((width, i) => Math.max(width, ofWords[i]!))) - PAGE);
  return widths.map((width, i) =>
    spare[i] ? Math.floor(width - (spare[i] * lacking) / sumOf(spare)) : Math.max(width, ofWords[i]!),
  );
}

/** Of the longest part of the texts. */
function widthOf(texts: readonly string[], separator: string | RegExp, letter: number): number {
  const lengths = texts.flatMap((text) => text.split(separator).map((part) => part.length));
  return Math.max(NARROWEST, Math.ceil(Math.max(0, ...lengths) * letter + PADDING));
}

const sumOf = (widths: readonly number[]) => widths.reduce((sum, width) => sum + width, 0);
