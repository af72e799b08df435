/*
 * Writes a tree of lines as WordprocessingML, the XML inside a Word file. formatText gets the
 * finished text of a line's children and puts the line's own paragraph before it, so nesting shows
 * as indentation and not as nested elements. The words of paragraphs, cells and titles go through
 * runsOf and runOf, where marks become run properties, and then through run, which splits them by
 * direction. Pictures stay as marked places in the text until pack hands it to packDocx.
 */
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { listMarkerPrefix } from "#client/model/rich_text/list_markers.ts";
import { wordsOf } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import {
  HighlightBackgroundColors,
  type HighlightColor,
  HighlightTextColors,
} from "#client/records/highlight_colors.ts";
import {
  type RichText,
  type RichTextColor,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { PICTURE_SIGN, packDocx, pngOfPicture } from "./docx_file.ts";
import {
  type FormatOptions,
  isEmptyLine,
  replaceOPMLSpecialCharacters,
  type TreeFormatter,
} from "./tree_formatters.ts";
import { wordFormula } from "./word_formulas.ts";

/** Word numbers the levels of a list from 0 to 8. */
const DEEPEST_LEVEL = 8;
/** In pixels. What is wider than its place is not shown at all, or cut off. */
const PAGE_WIDTH = 590;
/**
 * Matches the indentation step in formatText: 24 pixels at 15 twips each are its 360.
 */
const LEVEL_WIDTH = 24;
const CELL_PADDING = 16;
const TWIPS_PER_PIXEL = 15;
const LINK_COLOR = "0563C1";
const SHADE = '<w:shd w:val="clear" w:color="auto" w:fill="F2F2F2"/>';

const edge = (side: "bottom" | "left") =>
  `<w:pBdr><w:${side} w:val="single" w:sz="12" w:space="8" w:color="BFBFBF"/></w:pBdr>`;

/** The text of a word processor's document; `packDocx` makes a file of it. */
export const docxFormatter: TreeFormatter = {
  fileFormat: "docx",
  startDepth: 0,
  showsPictures: true,
  typesetsFormulas: true,
  hasNoPortals: true,
  formatText(line, depth, childrenText, options) {
    const { text, number, listDepth = 1, kind = {} } = line;
    const { callout, codeLanguage, headingLevel, isDivider, isQuote, todo } = kind;
    const level = Math.min(depth, DEEPEST_LEVEL);
    const isRightToLeft = beginsFromRight(text, options);
    const direction = isRightToLeft ? RIGHT_TO_LEFT : "";
    // Left open for a hanging indentation or the closing sign. Depth 0 gives 360 twips, depth 8
    // and all below it 3240.
    const left = `${direction}<w:ind w:left="${360 * (level + 1)}"`;
    // The first kind that fits decides, so a heading that is also a quote gets just its style.
    // Within a case the parts keep the format's order: border or shade, then direction, then
    // indentation.
    const placeOf = () => {
      if (headingLevel) return `<w:pStyle w:val="Heading${headingLevel}"/>${direction}`;
      if (isDivider) return edge("bottom");
      if (codeLanguage !== undefined || callout !== undefined) return `${SHADE}${left}/>`;
      if (isQuote) return `${edge("left")}${left}/>`;
      if (number) return `${left} w:hanging="360"/>`;
      if (kind.hasNoBullet || isEmptyLine(line, childrenText)) return `${left}/>`;
      return `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr>${direction}`;
    };
    // Hides the map of the same name below, which run still uses. An empty callout gets its shade
    // but no sign.
    const signs =
      (number ? run(`${listMarkerPrefix(number, listDepth)} `, isRightToLeft) : "") +
      (callout ? run(`${callout} `, isRightToLeft) : "") +
      (todo ? run(todo === "done" ? "☑ " : "☐ ", isRightToLeft) : "");
    // What is left for a picture: 566 pixels at depth 0, 374 at depth 8. Headings aren't indented
    // and keep all 590.
    const room = headingLevel ? PAGE_WIDTH : PAGE_WIDTH - LEVEL_WIDTH * (level + 1);
    return `<w:p><w:pPr>${placeOf()}</w:pPr>${signs}${runsOf(text, options, room)}</w:p>\n${childrenText}`;
  },
  // The first row sets the number of columns, so it must exist and hold a cell. Four columns get
  // 147 pixels each, which are 2205 twips, and pictures in them at most 131.
  formatTable(rows, _depth, options) {
    const sides = ["top", "left", "bottom", "right", "insideH", "insideV"];
    const borders = sides.map((side) => `<w:${side} w:val="single" w:sz="4" w:color="auto"/>`).join("");
    const look = `<w:tblPr><w:tblW w:w="0" w:type="auto"/><w:tblBorders>${borders}</w:tblBorders></w:tblPr>`;
    const columnWidth = Math.floor(PAGE_WIDTH / rows[0]!.length);
    const width = `w:w="${columnWidth * TWIPS_PER_PIXEL}"`;
    const grid = `<w:tblGrid>${`<w:gridCol ${width}/>`.repeat(rows[0]!.length)}</w:tblGrid>`;
    const cellOf = (cell: RichText) =>
      `<w:tc><w:tcPr><w:tcW ${width} w:type="dxa"/></w:tcPr><w:p><w:pPr>${directionOf(cell, options)}</w:pPr>${runsOf(cell, options, columnWidth - CELL_PADDING)}</w:p></w:tc>`;
    const [names = [], ...others] = rows;
    const bold = (cell: RichText) =>
      RichTextStore.modifyMarkOnRange(cell, 0, RichTextStore.length(cell), RichTextMark.BOLD, true);
    const shown = names.some((name) => name.length > 0) ? [names.map(bold), ...others] : others;
    // Without a paragraph between them, two tables would become one.
    return `<w:tbl>${look}${grid}${shown.map((cells) => `<w:tr>${cells.map(cellOf).join("")}</w:tr>`).join("")}</w:tbl><w:p/>\n`;
  },
  formatBody: (bodyText, title, options) =>
    `<w:p><w:pPr><w:pStyle w:val="Title"/>${directionOf(title, options)}</w:pPr>${runsOf(title, options)}</w:p>\n${bodyText}`,
  pack: (text, knowledgeBaseId, drawings) =>
    packDocx(text, (name) => pngOfPicture(name, knowledgeBaseId, drawings.get(name))),
};

const RIGHT_TO_LEFT = "<w:bidi/>";
/** As on screen, a row is written from the side of its first letter. */
const beginsFromRight = (text: RichText, options: FormatOptions) =>
  firstLetterFromRight.test(RichTextStore.toString(text, options));
const directionOf = (text: RichText, options: FormatOptions) => (beginsFromRight(text, options) ? RIGHT_TO_LEFT : "");

/**
 * The whole text decides the direction, so a link or a bold word in another script doesn't turn
 * the paragraph around.
 */
function runsOf(text: RichText, options: FormatOptions, room = PAGE_WIDTH): string {
  const isRightToLeft = beginsFromRight(text, options);
  return text.map((item) => runOf(item, options, room, isRightToLeft)).join("");
}

function runOf(item: RichTextItem, options: FormatOptions, room: number, isRightToLeft: boolean): string {
  if (typeof item === "string") return run(item, isRightToLeft);
  if (item.i === RichTextElementKind.IMAGE) {
    const name = nameOfStoredFile(item.url);
    // A percentage wins over a width. With room for 566 pixels, 50 percent gives 283, and a width
    // of 800 is cut to 566.
    const { percent, width = room } = item;
    // A narrow column may leave no room. Word takes a picture without a width for damage.
    const shownWidth = Math.max(1, Math.round(percent ? (room * percent) / 100 : Math.min(width, room)));
    if (!name) return run(item.url, isRightToLeft);
    // Three fields stand between the signs: title, name and width in pixels. The title is escaped
    // here, as the text around it is XML already.
    const title = replaceOPMLSpecialCharacters(item.title ?? "");
    return `<w:r>${PICTURE_SIGN}${title}${PICTURE_SIGN}${name} ${shownWidth}${PICTURE_SIGN}</w:r>`;
  }
  if (item.i === RichTextElementKind.LATEX) {
    const source = RichTextStore.toString([item], options);
    return wordFormula(source, options.mathMarkup?.(source, !!item.block));
  }
  if (item.i !== RichTextElementKind.TEXT) return run(RichTextStore.toString([item], options), isRightToLeft);
  const address = item[RichTextMark.INLINE_LINK_URL];
  const color = colorOf(item.color, HighlightTextColors) ?? (address && LINK_COLOR);
  const background = colorOf(item.highlight, HighlightBackgroundColors);
  // The order goes on after looks as the format wants it: color, underline, shade, raised place.
  // runOneWay adds the direction last.
  const marks = [
    ...looks.flatMap(([mark, look]) => (item[mark] ? look : [])),
    ...(color ? [`<w:color w:val="${color}"/>`] : []),
    ...(address || item[RichTextMark.UNDERLINE] ? ['<w:u w:val="single"/>'] : []),
    ...(background ? [`<w:shd w:val="clear" w:color="auto" w:fill="${background}"/>`] : []),
    ...raised.flatMap(([mark, place]) => (item[mark] ? `<w:vertAlign w:val="${place}"/>` : [])),
  ];
  const words = run(wordsOf(item), isRightToLeft, marks.join(""));
  if (!address) return words;
  // The address stands in quotes within the field, so a quote inside it becomes %22 first; the
  // escaping for XML comes after that.
  const instruction = replaceOPMLSpecialCharacters(` HYPERLINK "${address.replaceAll('"', "%22")}" `);
  const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  return `${sign("begin")}<w:r><w:instrText xml:space="preserve">${instruction}</w:instrText></w:r>${sign("separate")}${words}${sign("end")}`;
}

/** As the format writes them: six digits. */
function colorOf(color: RichTextColor | undefined, known: Record<HighlightColor, string>): string | undefined {
  // A number is looked up among the known colors, other text is taken as it is. A missing color
  // becomes the word "undefined", which fits neither pattern below and so gives undefined.
  const text = known[Number(color) as HighlightColor] ?? String(color);
  // rgb(5, 99, 193) becomes 0563c1; the padding keeps the zero of 05, and an alpha value is
  // dropped.
  const parts = /^rgba?\((\d+), ?(\d+), ?(\d+)/.exec(text)?.slice(1);
  return parts
    ? parts.map((part) => Number(part).toString(16).padStart(2, "0")).join("")
    : /^#?([\da-f]{6})$/i.exec(text)?.[1];
}

const CODE_FONT = '<w:rFonts w:ascii="Courier New" w:hAnsi="Courier New" w:cs="Courier New"/>';

/** In the order in which the format wants them, as all that stands in a run. Arabic and Hebrew letters have a bold of their own. */
const looks = [
  [RichTextMark.CODE, CODE_FONT],
  [RichTextMark.INLINE_CODE, CODE_FONT],
  [RichTextMark.BOLD, "<w:b/><w:bCs/>"],
  [RichTextMark.ITALIC, "<w:i/><w:iCs/>"],
  [RichTextMark.STRIKETHROUGH, "<w:strike/>"],
] as const;
const raised = [
  [RichTextMark.SUPERSCRIPT, "superscript"],
  [RichTextMark.SUBSCRIPT, "subscript"],
] as const;

const signs: Record<string, string> = { "\n": "<w:br/>", "\t": "<w:tab/>" };

// Hebrew extended would hold the dots of "ä" as well, where those are letters of their own.
const FROM_RIGHT = "\\p{scx=Arabic}\\p{sc=Hebrew}";
const FROM_LEFT = `[\\p{L}--[${FROM_RIGHT}]]`;
/**
 * Digits and signs before the first letter don't count, and a text without letters runs from the
 * left.
 */
const firstLetterFromRight = new RegExp(`^\\P{L}*[\\p{L}&&[${FROM_RIGHT}]]`, "v");
/**
 * A stretch starts at a letter of its own and ends at the last such letter or digit before one of
 * the other direction. In a Hebrew row, "(page 12)" gives "page 12" and leaves the brackets
 * outside. The capturing group makes split keep the stretches.
 */
const stretchesOf = (own: string, other: string) => new RegExp(`([${own}](?:[^${other}]*[${own}\\p{N}])?)`, "v");
const wordsFromRight = stretchesOf(FROM_RIGHT, FROM_LEFT);
const wordsFromLeft = stretchesOf(FROM_LEFT, FROM_RIGHT);

/** Word puts brackets, quotes and years by what the run says, so that words of the other direction have runs of their own. */
function run(text: string, isRightToLeft: boolean, look = ""): string {
  const parts = text.split(isRightToLeft ? wordsFromLeft : wordsFromRight);
  // Split puts the other direction at odd places and the row's own at even ones; an empty part at
  // either end gives no run.
  return parts.map((part, i) => part && runOneWay(part, look, isRightToLeft === (i % 2 === 0))).join("");
}

function runOneWay(text: string, look: string, isFromRight: boolean): string {
  // Breaks and tabs need elements of their own, so two lines become text, break, text within one
  // run.
  const words = text
    .split(/([\n\t])/)
    .filter((part) => part !== "")
    .map((part) => signs[part] ?? `<w:t xml:space="preserve">${replaceOPMLSpecialCharacters(part)}</w:t>`);
  const marks = isFromRight ? `${look}<w:rtl/>` : look;
  return `<w:r>${marks && `<w:rPr>${marks}</w:rPr>`}${words.join("")}</w:r>`;
}
