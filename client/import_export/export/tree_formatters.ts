import { isGap, lettersFromRight, withDirections } from "#client/editor/clipboard/copied_lines.ts";
import { FOOTNOTE, type LineKind } from "#client/editor/clipboard/line_kind.ts";
import { signOfCallout } from "#client/editor/clipboard/markdown/callouts.ts";
import { addressOfBlocks } from "#client/editor/clipboard/markdown/images.ts";
import { delimiter } from "#client/editor/clipboard/markdown/line_syntax.ts";
import { readMarkdown } from "#client/editor/clipboard/markdown/markdown.ts";
import { fileNameOf } from "#client/model/files/file_names.ts";
import { LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import {
  isRichTextAudioItem,
  isRichTextImageItem,
  isRichTextZibReferenceItem,
  textOfItem,
  withText,
} from "#client/model/rich_text/elements.ts";
import { escapeHTML } from "#client/model/rich_text/html.ts";
import { listMarkerKind, listMarkerPrefix } from "#client/model/rich_text/list_markers.ts";
import { textForOthers } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import {
  hintMarks,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { writeFrontMatter } from "../markdown/markdown_file.ts";
import type { HeadingPlaces } from "./heading_places.ts";
import type { AsSeen } from "./seen_pictures.ts";
import type { UnseenNotes } from "./unseen_notes.ts";

/** What an export sees of a line. */
export interface ExportedLine {
  text: RichText;
  isPortal: boolean;
  kind?: LineKind;
  /** Of a line in a numbered list; 0 for others. */
  number?: number;
  /** In how many numbered lists it stands, one within the other. Their signs differ. */
  listDepth?: number;
  /** For links that lead to it. */
  name?: string;
  /** Stands for the back of a card whose answers are the lines below. */
  answerSign?: string;
}

export interface FormatOptions {
  knowledgeBaseId: string;
  /** What the document's file is called, without its ending: others may have the same title. */
  fileName?: string;
  pinsAsSeen?: boolean;
  /** The address of another document's file, seen from this one. */
  addressOfZib?(zibId: string): string | undefined;
  places?: Pick<HeadingPlaces, "findIn" | "findLines" | "nameOfLine" | "placeOf">;
  /** Of formulas, for formats that show them typeset. */
  mathMarkup?(source: string, block: boolean): string | undefined;
  /** Puts a file beside the documents, if there is one, and answers its address. */
  keepFile?(address: string, name: string): Promise<string | undefined>;
  /** To be left out. Only files for others have such. */
  unseen?: UnseenNotes;
  /** Without it, images are written whole. */
  asSeen?: AsSeen;
  /** The one that a footnote has in the file. */
  labelOfFootnote?(noteId: string, ownLabel: string): string;
  /** Those of the file, for formats that have them at its end. A portal may show the same one again. */
  footnotes?: Set<string>;
  /** Writes a drawing beside the documents, and answers its address. */
  keepDrawing?(name: string, svg: string): string;
}

export interface DocumentNames {
  tags: string[];
  aliases: string[];
}

/** Writes documents as files of one format: each line with its lines below, and the whole file around them. */
export interface TreeFormatter {
  fileFormat: string;
  /** Of the lines directly below the title. */
  startDepth: number;
  /** Its files show pictures, which lie beside them or within. */
  showsPictures?: boolean;
  typesetsFormulas?: boolean;
  /** Programs that read the format give each heading a name for links. */
  namesHeadings?: boolean;
  /** The import makes cards of its lines again, for which code must stand within them. */
  hasCards?: boolean;
  /** Documents with files of their own are not written again within others. */
  writesDocumentsOnce?: boolean;
  /** What a portal shows stands among the other lines: whoever reads the file knows no portals. */
  hasNoPortals?: boolean;
  formatText(line: ExportedLine, depth: number, childrenText: string, options: FormatOptions): string;
  /** The first row has the names of the columns, or nothing. */
  formatTable(rows: readonly RichText[][], depth: number, options: FormatOptions): string;
  formatBody(bodyText: string, title: RichText, options: FormatOptions, names?: DocumentNames): string;
  /** For formats whose files are more than a text. They hold their pictures themselves; no file has the drawings. */
  pack?(text: string, knowledgeBaseId: string, drawings: ReadonlyMap<string, string>): Promise<Uint8Array<ArrayBuffer>>;
}

const PORTAL_EXPORT_MARKER = `${"-".repeat(21)} Portal ${"-".repeat(21)}`;

const indent = (width: number) => " ".repeat(width);
const isBlank = (text: string) => text.trim() === "";

/** For formats that know no tables: a line for each row. */
function linesOfRows(rows: readonly RichText[][], options: FormatOptions): string[] {
  const lines = rows.map((cells) => cells.map((cell) => textForOthers(cell, options).replaceAll("\n", " ")));
  return lines.filter((cells) => cells.some((cell) => cell !== "")).map((cells) => cells.join(" | "));
}

/** As the clipboard writes it for other programs. */
const todoSign = ({ kind }: ExportedLine) => (kind?.todo ? (kind.todo === "done" ? "[x] " : "[ ] ") : "");
const numberSign = ({ number }: ExportedLine) => (number ? `${number}. ` : "");
/** As on screen: a text may speak of its "B". */
const listSign = ({ number, listDepth = 1 }: ExportedLine) => (number ? `${listMarkerPrefix(number, listDepth)} ` : "");

export const textFormatter: TreeFormatter = {
  fileFormat: "txt",
  startDepth: 0,
  formatText(line, depth, childrenText, options) {
    const own = line.isPortal
      ? PORTAL_EXPORT_MARKER
      : listSign(line) + todoSign(line) + textForOthers(line.text, options);
    const before = indent(4 * depth);
    return `${before}${own.replaceAll("\n", `\n${before}`)}\n${childrenText}`;
  },
  formatTable: (rows, depth, options) =>
    linesOfRows(rows, options)
      .map((line) => `${indent(4 * depth)}${line}\n`)
      .join(""),
  formatBody: (bodyText) => bodyText,
};

function markdownSigns({ kind = {} }: ExportedLine): string {
  const { callout, isDivider, isQuote, headingLevel, isRightChoice, todo } = kind;
  if (isDivider) return "---";
  const heading = headingLevel ? `${"#".repeat(headingLevel)} ` : "";
  // Of the options of a question, the right ones are ticked.
  const isTicked = isRightChoice ?? (todo && todo === "done");
  const quote = callout === undefined ? (isQuote ? "> " : "") : `> ${signOfCallout(callout)}`;
  return `${quote}${heading}${isTicked === undefined ? "" : isTicked ? "[x] " : "[ ] "}`;
}

/** Makes something else of a line that begins with it. */
const lineSign = /^(?=(?:#{1,6}|[>*+-]|\[[ xX]?\])(?:\s|$)|-[- ]*-\s*$|`{3}|~{3}|\|.*\|$|\$\$$)/;
/** The same, but no backslash can stand before a word. A rule of a table would be left out. */
const lineWord = /^(?=(?:TODO|DOING|DONE|[☐☑☒])(?:\s|$)|(?=.*--)[-|:\s]*\|[-|:\s]*$)/;
/** Says nothing, and keeps apart what would mean something together. */
const NOTHING = "<b></b>";

const signs = /https?:\/\/[^\s<>]+|\\[([]|[\\`*_~^={}[(<!$#%@]|&(?=#?\w+;)/g;
/** Text to the import, while other programs would take it for an element of a page, a link, code, emphasis or a formula. */
const signsForOthers =
  /https?:\/\/[^\s<>]+|`|<(?=[a-z/!?])|&(?=#?\w+;)|\[(?=[^[\]]*\]\()|(?<=[\p{L}\p{N}])\*(?=[\p{L}\p{N}])|\$(?=[^$]*\$)/giu;
const signsOfDelimiters = /https?:\/\/[^\s<>]+|(?<=[<>])[<>]|(?<=:):|(?<=;);/g;
/** Where a back would say that the lines below are the answers. */
const answerSign = /(?<=^\s*)(?=>|[<=;]\s*$)|(?<=^\s*[1A])(?=[.)]\s*$)/;

const withBackslashes = (text: string, before: RegExp) =>
  text.replace(before, (sign) => (sign.startsWith("http") ? sign : `\\${sign}`));

const hasMark = (item: RichTextItem, ...marks: RichTextMark[]) =>
  typeof item === "object" && marks.some((mark) => mark in item);
const isDelimiter = (item: RichTextItem | undefined) =>
  typeof item === "object" && item.i === RichTextElementKind.CARD_DELIMITER;

/** With backslashes before signs that would make a card, and before all others if they are wanted too. */
function protectedItem(item: RichTextItem, isBack: boolean, from?: RegExp): RichTextItem {
  const { CLOZE, CODE, INLINE_CODE, INLINE_LINK, INLINE_LINK_URL } = RichTextMark;
  const text = textOfItem(item);
  if (text === undefined || hasMark(item, ...hintMarks, CODE, INLINE_CODE)) return item;
  let words = withBackslashes(text, from ?? signsForOthers);
  // They would end the words of the link.
  if (from && hasMark(item, INLINE_LINK, INLINE_LINK_URL)) words = words.replaceAll("]", "\\]");
  const isCard = delimiter.test(words) || (hasMark(item, CLOZE) && words.includes("::"));
  if (isCard) words = withBackslashes(words, signsOfDelimiters);
  if (isBack) words = words.replace(answerSign, "\\");
  return withText(item, words.replaceAll("\n", "<br>"));
}

const footnoteSign = /^(\[\^[^\]\s]+\]): /;
const isFootnote = ({ text: [first], kind }: ExportedLine) =>
  kind?.tags?.some(({ name }) => name === FOOTNOTE) && footnoteSign.test(textOfItem(first) ?? "");

/** Of a document in a usual window, in pixels. Other programs know no shares of it. */
const LINE_WIDTH = 700;

/** The size of a picture stands where most programs look for it, and its covers where they overlook them. Sounds stand like pictures. */
function embedded(item: RichTextItem, { knowledgeBaseId }: RichTextStore.MarkdownOptions): RichTextItem {
  if (isRichTextZibReferenceItem(item) && item.pin)
    return footnoteSign.exec(RichTextStore.toString([item], { knowledgeBaseId }))?.[1] ?? item;
  if (isRichTextAudioItem(item) && item.url?.startsWith(LOCAL_FILE_PLACEHOLDER))
    return { i: RichTextElementKind.IMAGE, url: item.url, title: "Audio" };
  // A formula comes into one row, in which a remark would cover the rest of it.
  if (typeof item === "object" && item.i === RichTextElementKind.LATEX)
    return { ...item, text: item.text.replace(/(?<!\\)((?:\\\\)*)%.*\n/g, "$1\n") };
  if (!isRichTextImageItem(item)) return item;
  const { blocks = [], percent, title = "", url, width } = item;
  const shownWidth = percent ? (LINE_WIDTH * percent) / 100 : width;
  return {
    ...item,
    title: shownWidth ? `${title}|${Math.round(shownWidth)}` : title,
    url: blocks.length > 0 ? url + addressOfBlocks(blocks) : url,
  };
}

/** Code has no sign for a break. */
function rowsOfCode(item: RichTextItem): RichText {
  const text = hasMark(item, RichTextMark.INLINE_CODE) ? textOfItem(item) : undefined;
  if (text === undefined) return [item];
  const rows = text.split("\n");
  return rows.flatMap((row, at) => (at > 0 ? ["\n", withText(item, row)] : withText(item, row)));
}

/**
 * Other programs take stars between a letter and a bracket or colon for text: "彼は**「猫」**だ". Languages with blanks between words
 * have one there.
 */
function markedByElements(item: RichTextItem, at: number, text: RichText): RichText {
  // The braces of a cloze stand between them, and its hint right behind it.
  if (typeof item !== "object" || item.i !== RichTextElementKind.TEXT || item[RichTextMark.CLOZE]) return [item];
  const { [RichTextMark.BOLD]: isBold, [RichTextMark.ITALIC]: isItalic, ...others } = item;
  const [before, after] = [text[at - 1], text[at + 1]].map((beside) => (typeof beside === "string" ? beside : ""));
  const words = item[RichTextMark.INLINE_CODE] ? "`" : item.text;
  const isAmongLetters =
    (/[\p{L}\p{N}]$/u.test(before!) && /^[\p{P}\p{S}]/u.test(words)) ||
    (/^[\p{L}\p{N}]/u.test(after!) && /[\p{P}\p{S}]$/u.test(words));
  if (!isAmongLetters || !(isBold || isItalic)) return [item];
  const own = isItalic ? ["<i>", others, "</i>"] : [others];
  return isBold ? ["<b>", ...own, "</b>"] : own;
}

/** As readable as it can be and still come back the same: backslashes stand only where the import needs them. */
function readableMarkdown(given: RichText, delimiterSign: string, flavor: RichTextStore.MarkdownOptions): string {
  const text = given.map((item) => embedded(item, flavor)).flatMap(rowsOfCode);
  const write = (from?: RegExp, apart: readonly string[] = []) => {
    const words = text.flatMap((item, at) => {
      if (isDelimiter(item)) return delimiterSign;
      const own = protectedItem(item, isDelimiter(text[at - 1]), from);
      return at === 0 || isDelimiter(text[at - 1]) || hasMark(item, RichTextMark.CLOZE_HINT) ? own : [...apart, own];
    });
    return RichTextStore.toMarkdown(words.flatMap(markedByElements), flavor);
  };
  const plainOf = (words: RichText) =>
    RichTextStore.toString(words, { ...flavor, excludeImages: true }).replace(/\s/g, "");
  const plain = plainOf(text.map((item) => (isDelimiter(item) ? delimiterSign : item)));
  const isSame = (markdown: string) => {
    const readable = markdown.replaceAll(LOCAL_FILE_PLACEHOLDER, "https://file.invalid/");
    return plainOf(readMarkdown(readable, { MarkdownDialect: "OBSIDIAN" })) === plain;
  };
  const usual = write();
  if (isSame(usual)) return usual;
  const careful = write(signs);
  return isSame(careful) ? careful : write(signs, [NOTHING]);
}

/** Other programs know such tags too. What could be a color isn't read as one. */
const wordOfTag = /^(?!(?:[\da-f]{3}){1,2}$)\p{L}[\p{L}\p{N}_/-]*$/iu;

function markdownText({ text, kind, answerSign, name }: ExportedLine, flavor: RichTextStore.MarkdownOptions): string {
  if (kind?.codeLanguage !== undefined) return RichTextStore.toMarkdown(text, flavor);
  const delimiterSign = ` ${kind?.cardDelimiter ?? ">>"} `;
  const answers = answerSign ? delimiterSign + answerSign : "";
  // Tables without a name tag their rows as well.
  const named = (kind?.tags ?? []).filter(({ name }) => name.trim() !== "");
  const tags = named.map(({ name }) => (wordOfTag.test(name) ? ` #${name}` : ` #[[${name}]]`));
  if (kind?.isExtraDetail) tags.push(" #[[Extra Card Detail]]");
  const own = readableMarkdown(text, delimiterSign, flavor);
  const words = typeof text[0] === "string" ? own.trimStart().replace(lineSign, "\\").replace(lineWord, NOTHING) : own;
  return words + (name ? ` ${name}` : "") + answers + tags.join("");
}

const inBraces = String.raw`\{(?:\\.|[^{}\\]|\{(?:\\.|[^{}\\]|\{[^{}]*\})*\})*\}`;
/** Bars of formulas, and what may hold others that mean something else: breaks, the columns of an array, and words. */
const barsOfFormulas = new RegExp(
  String.raw`\\\\|\\begin\{array\}(?:\[\w\])?${inBraces}|\\(?:text[a-z]*|[fhm]box)\s*${inBraces}|(\\?\|)(?=([a-z])?)`,
  "gi",
);

/** In tables, bars stand behind backslashes, and other programs would take "|x|" for the norm "‖x‖". */
function withoutBars(item: RichTextItem): RichTextItem {
  if (typeof item !== "object" || item.i !== RichTextElementKind.LATEX) return item;
  const nameOf = (bar: string) => (bar === "|" ? "\\vert" : "\\Vert");
  const write = (all: string, bar?: string, letter?: string) => (bar ? nameOf(bar) + (letter ? " " : "") : all);
  return { ...item, text: item.text.replace(barsOfFormulas, write) };
}

const OWN_FLAVOR = { kessaroMarkdownFlavor: true, useStandardItalics: true, namesLinkedZibs: true };

/** Read back by the import as it was. */
export const markdownFormatter: TreeFormatter = {
  fileFormat: "md",
  showsPictures: true,
  startDepth: 0,
  namesHeadings: true,
  hasCards: true,
  writesDocumentsOnce: true,
  hasNoPortals: true,
  formatText(line, depth, childrenText, options) {
    const flavor = { ...options, ...OWN_FLAVOR };
    // No program looks for them in a list, and what follows one further in would be a part of it.
    if (options.footnotes && isFootnote(line)) {
      options.footnotes.add(`\n${readableMarkdown(line.text, "", flavor)}\n`);
      return childrenText.replace(/^ {4}/gm, "");
    }
    const own = markdownSigns(line) + markdownText(line, flavor);
    // Lines below it stand four blanks further in, which must not be less than this.
    const number = line.number && line.number < 100 ? line.number : 1;
    const usualSign = line.kind?.isListItem ? `${number}. ` : "- ";
    // Tabs in code are as wide as they were only where the code begins at one.
    const sign = own.includes("\t") ? usualSign.padEnd(4) : usualSign;
    // Further rows belong to the same entry of the list.
    const rows = own.replaceAll("\n", `\n${indent(4 * depth + sign.length)}`);
    return `${indent(4 * depth)}${sign}${rows}\n${childrenText}`;
  },
  // Between blank rows, or it would belong to the line before it.
  formatTable([names = [], ...rows], depth, options) {
    const flavor = { ...options, ...OWN_FLAVOR };
    const row = (cells: readonly string[]) => `${indent(4 * depth)}| ${cells.join(" | ")} |\n`;
    const textOf = (cell: RichText) =>
      readableMarkdown(cell.map(withoutBars), " - ", flavor).replaceAll("|", "\\|").replaceAll("\n", " ");
    const [head, ...others] = [names, ...rows].map((cells) => row(cells.map(textOf)));
    return `\n${head}${row(names.map(() => "---"))}${others.join("")}\n`;
  },
  formatBody(bodyText, title, options, names = { tags: [], aliases: [] }) {
    const text = RichTextStore.toString(title, options);
    // Where the name of the file can't say it.
    const { fileName = fileNameOf(text), footnotes = [] } = options;
    const ownTitle = fileName === text ? undefined : text;
    const body = [bodyText, ...footnotes].join("");
    return `${writeFrontMatter({ ...names, title: ownTitle })}${text && `# ${text}\n\n`}${body}`;
  },
};

function lineHTML(line: ExportedLine, options: FormatOptions): string {
  const { headingLevel, isDivider, isQuote, callout } = line.kind ?? {};
  if (isDivider) return "<hr>";
  const icon = callout ? `${escapeHTML(callout)} ` : "";
  const words = icon + todoSign(line) + RichTextStore.toHTML(line.text, { ...options, sizesImages: true });
  const element = headingLevel ? `h${headingLevel}` : isQuote || callout !== undefined ? "blockquote" : undefined;
  return element ? `<${element}>${words}</${element}>` : words;
}

const listStyles = { 1: "decimal", A: "upper-alpha", I: "upper-roman" } as const;

export const isEmptyLine = ({ number, text, kind }: ExportedLine, childrenText: string): boolean =>
  !number && isBlank(childrenText) && isGap(text, kind);

function signOfItem({ number, listDepth = 1, kind }: ExportedLine, isEmpty: boolean): string {
  if (number) return ` value="${number}" style="list-style:${listStyles[listMarkerKind(listDepth)]}"`;
  return kind?.hasNoBullet || isEmpty ? ' style="list-style-type:none"' : "";
}

export const htmlFormatter: TreeFormatter = {
  fileFormat: "html",
  showsPictures: true,
  typesetsFormulas: true,
  startDepth: 1,
  formatText(line, depth, childrenText, options) {
    const own = indent(8 * depth);
    const list = `${own}    <ul>\n${childrenText}${own}    </ul>\n`;
    if (line.isPortal) return `${own}<div class="Portal">\n${list}${own}</div>\n`;
    const isEmpty = isEmptyLine(line, childrenText);
    const item = `<li${signOfItem(line, isEmpty)}>`;
    // Without a bullet it would have no height.
    const words = lineHTML(line, options) || (isEmpty ? "<br>" : "");
    return isBlank(childrenText) ? `${own}${item}${words}</li>\n` : `${own}${item}${words}\n${list}${own}</li>\n`;
  },
  formatTable([names = [], ...rows], depth, options) {
    const own = indent(8 * depth);
    const row = (cells: readonly RichText[], element: string) => {
      const texts = cells.map(
        (cell) =>
          `<${element}>${RichTextStore.toHTML(cell, { ...options, sizesImages: true }).replaceAll("\n", "<br/>")}</${element}>`,
      );
      return `${own}        <tr>${texts.join("")}</tr>\n`;
    };
    const head = names.some((name) => name.length > 0) ? row(names, "th") : "";
    const body = rows.map((cells) => row(cells, "td")).join("");
    return `${own}<li>\n${own}    <table border="1">\n${head}${body}${own}    </table>\n${own}</li>\n`;
  },
  formatBody(bodyText, title, options) {
    const heading = escapeHTML(RichTextStore.toString(title, options));
    const rows = [
      // The mark before it tells browsers how letters are written. Some would guess wrong.
      "\uFEFF<html>",
      "  <head>",
      "    <style>",
      "      .Portal {",
      "        border-color: lightblue;",
      "        border-style: solid;",
      "      }",
      "    </style>",
      "  </head>",
      "  <body>",
      lettersFromRight.test(heading) ? '    <h1 dir="auto">' : "    <h1>",
      `      ${heading}`,
      "    </h1>",
      "    <br/>",
      withDirections(`    <ul>\n${bodyText}\n    </ul>`),
      "    </body>",
      "</html>",
    ];
    return `${rows.join("\n")}\n`;
  },
};

export const opmlFormatter: TreeFormatter = {
  fileFormat: "opml",
  startDepth: 1,
  formatText(line, depth, childrenText, { knowledgeBaseId }) {
    const own = line.isPortal
      ? PORTAL_EXPORT_MARKER
      : numberSign(line) +
        todoSign(line) +
        RichTextStore.toMarkdown(line.text, { knowledgeBaseId, useStandardItalics: true });
    const attribute = `text="${replaceOPMLSpecialCharacters(own)}"`;
    const before = `${indent(4 * depth)} `;
    return isBlank(childrenText)
      ? `${before}<outline ${attribute}/>\n`
      : `${before}<outline ${attribute}> \n${childrenText} ${indent(4 * depth)} </outline>\n`;
  },
  formatTable: (rows, depth, options) =>
    linesOfRows(rows, options)
      .map((line) => `${indent(4 * depth)} <outline text="${replaceOPMLSpecialCharacters(line)}"/>\n`)
      .join(""),
  formatBody(bodyText, title, options) {
    const name = replaceOPMLSpecialCharacters(RichTextStore.toString(title, options));
    const head = ["    <head>", "        <title>", `            ${name}`, "        </title>", "    </head>"];
    return `<?xml version="1.0"?>\n<opml version="2.0">\n${head.join("\n")}\n    <body>\n${bodyText} </body>\n</opml>\n`;
  },
};

const entities: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&apos;",
  "\n": "&#10;",
  "\t": "&#9;",
};

/** One sign that XML forbids, such as a pasted slide can bring, would make the whole file unreadable. */
export function replaceOPMLSpecialCharacters(text: string): string {
  return text
    .replace(/[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu, "")
    .replace(/[&<>"'\n\t]/g, (sign) => entities[sign]!);
}
