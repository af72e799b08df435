import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { wordsOf } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { PICTURE_SIGN, packDocx, pngOfStoredPicture } from "./docx_file.ts";
import {
  type FormatOptions,
  PORTAL_EXPORT_MARKER,
  replaceOPMLSpecialCharacters,
  type TreeFormatter,
} from "./tree_formatters.ts";
import { wordFormula } from "./word_formulas.ts";

/** Word numbers the levels of a list from 0 to 8. */
const DEEPEST_LEVEL = 8;
/** In pixels. What is wider than its place is not shown at all, or cut off. */
const PAGE_WIDTH = 590;
const LEVEL_WIDTH = 24;
const CELL_PADDING = 16;

/** The text of a word processor's document; `packDocx` makes a file of it. */
export const docxFormatter: TreeFormatter = {
  fileFormat: "docx",
  startDepth: 0,
  typesetsFormulas: true,
  formatText({ text, isPortal, number, kind: { headingLevel, todo } = {} }, depth, childrenText, options) {
    const level = Math.min(depth, DEEPEST_LEVEL);
    const place = number
      ? `<w:ind w:left="${360 * (level + 1)}" w:hanging="360"/>`
      : `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr>`;
    const look = headingLevel ? `<w:pStyle w:val="Heading${Math.min(headingLevel, 3)}"/>` : place;
    const signs = (number ? run(`${number}. `) : "") + (todo ? run(todo === "done" ? "☑ " : "☐ ") : "");
    const room = headingLevel ? PAGE_WIDTH : PAGE_WIDTH - LEVEL_WIDTH * (level + 1);
    const words = isPortal ? run(PORTAL_EXPORT_MARKER) : runsOf(text, options, room);
    return `<w:p><w:pPr>${look}</w:pPr>${signs}${words}</w:p>\n${childrenText}`;
  },
  formatTable(rows, _depth, options) {
    const sides = ["top", "left", "bottom", "right", "insideH", "insideV"];
    const borders = sides.map((side) => `<w:${side} w:val="single" w:sz="4" w:color="auto"/>`).join("");
    const look = `<w:tblPr><w:tblW w:w="0" w:type="auto"/><w:tblBorders>${borders}</w:tblBorders></w:tblPr>`;
    const grid = `<w:tblGrid>${"<w:gridCol/>".repeat(rows[0]!.length)}</w:tblGrid>`;
    const room = Math.floor(PAGE_WIDTH / rows[0]!.length) - CELL_PADDING;
    const cellOf = (cell: RichText) => `<w:tc><w:p>${runsOf(cell, options, room)}</w:p></w:tc>`;
    const shown = rows.filter((cells, index) => index > 0 || cells.some((name) => name.length > 0));
    // Without a paragraph between them, two tables would become one.
    return `<w:tbl>${look}${grid}${shown.map((cells) => `<w:tr>${cells.map(cellOf).join("")}</w:tr>`).join("")}</w:tbl><w:p/>\n`;
  },
  formatBody: (bodyText, title, options) =>
    `<w:p><w:pPr><w:pStyle w:val="Title"/></w:pPr>${runsOf(title, options)}</w:p>\n${bodyText}`,
  pack: (text, knowledgeBaseId) => packDocx(text, (name) => pngOfStoredPicture(name, knowledgeBaseId)),
};

const runsOf = (text: RichText, options: FormatOptions, room = PAGE_WIDTH) =>
  text.map((item) => runOf(item, options, room)).join("");

function runOf(item: RichTextItem, options: FormatOptions, room: number): string {
  if (typeof item === "string") return run(item);
  if (item.i === RichTextElementKind.IMAGE) {
    const name = nameOfStoredFile(item.url);
    return name ? `<w:r>${PICTURE_SIGN}${name} ${room}${PICTURE_SIGN}</w:r>` : run(item.url);
  }
  if (item.i === RichTextElementKind.LATEX) {
    const source = RichTextStore.toString([item], options);
    return wordFormula(source, options.mathMarkup?.(source, !!item.block));
  }
  if (item.i !== RichTextElementKind.TEXT) return run(RichTextStore.toString([item], options));
  const marks = looks.flatMap(([mark, look]) => (item[mark] ? look : []));
  const words = run(wordsOf(item), marks.join(""));
  const address = item[RichTextMark.INLINE_LINK_URL];
  if (!address) return words;
  const instruction = replaceOPMLSpecialCharacters(` HYPERLINK "${address.replaceAll('"', "%22")}" `);
  return `<w:fldSimple w:instr="${instruction}">${words}</w:fldSimple>`;
}

/** In the order in which the format wants them. */
const looks = [
  [RichTextMark.BOLD, "<w:b/>"],
  [RichTextMark.ITALIC, "<w:i/>"],
  [RichTextMark.STRIKETHROUGH, "<w:strike/>"],
  [RichTextMark.UNDERLINE, '<w:u w:val="single"/>'],
  [RichTextMark.SUPERSCRIPT, '<w:vertAlign w:val="superscript"/>'],
  [RichTextMark.SUBSCRIPT, '<w:vertAlign w:val="subscript"/>'],
] as const;

function run(text: string, look = ""): string {
  const rows = text.split("\n").map((row) => `<w:t xml:space="preserve">${replaceOPMLSpecialCharacters(row)}</w:t>`);
  return `<w:r>${look && `<w:rPr>${look}</w:rPr>`}${rows.join("<w:br/>")}</w:r>`;
}
