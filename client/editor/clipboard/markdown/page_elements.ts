import { fenceAround } from "#client/model/rich_text/markdown.ts";
import { INLINE_CODE, rowsInCode } from "./code_fences.ts";

const attributes = String.raw`(?:\s+[^\s=<>"'/]+(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>]+))?)*`;
const opening = (name: string) => `(?<!\\\\)<${name}(${attributes})\\s*/?>`;

/** Where a page begins another paragraph. */
const blocks =
  "p|div|center|details|summary|section|article|header|footer|main|nav|aside|figure|figcaption|address|blockquote|dl|dt|dd|ul|ol|li|table|thead|tbody|tfoot|caption|tr|td|th|h[1-6]";
const blockName = new RegExp(`^(?:${blocks})$`);
/** They only say how the words in them look, or are other forms of the same picture. */
const wrappers = /^(?:picture|source|span|font|small|big|abbr|nobr|wbr|label|time|img|a)$/;
const signsOfMarks: Record<string, [start: string, end: string]> = {
  strong: ["<b>", "</b>"],
  em: ["<i>", "</i>"],
  ins: ["<u>", "</u>"],
  del: ["~~", "~~"],
  s: ["~~", "~~"],
  strike: ["~~", "~~"],
};

const outsideCode = (text: string, sign: string, read: (...found: string[]) => string) =>
  text.replace(new RegExp(`${INLINE_CODE}|${sign}`, "gi"), (whole: string, code?: string, ...found: string[]) =>
    code ? whole : read(whole, ...found),
  );

/** Names of elements that begin and end somewhere. "<name>" alone is a word in brackets. */
function pairsIn(text: string): ReadonlySet<string> {
  const names = (sign: RegExp) => Array.from(text.matchAll(sign), ([, name]) => name!.toLowerCase());
  const closed = new Set(names(/<\/([a-z]\w*)/gi));
  return new Set(names(/<([a-z]\w*)/gi).filter((name) => closed.has(name)));
}

/**
 * Files for other programs borrow the elements of pages: for pictures of a size, titles in the middle, tables. They become the
 * signs that say the same here.
 */
export function withoutElements(rows: readonly string[]): string[] {
  const pairs = pairsIn(rows.join("\n"));
  return mapOutsideCode(rows, (text) => {
    if (!/[<&]/.test(text)) return text;
    const pieces = withTables(withComments(text), pairs).split(/(\n(?:[ \t]*\n)+)/);
    return decodeEntities(pieces.map((piece) => (piece.includes("<") ? readPiece(piece, pairs) : piece)).join(""));
  });
}

function mapOutsideCode(rows: readonly string[], change: (text: string) => string): string[] {
  const inCode = rowsInCode(rows);
  const output: string[] = [];
  for (let at = 0, end = 0; at < rows.length; at = end) {
    while (end < rows.length && inCode.has(end) === inCode.has(at)) end++;
    const part = rows.slice(at, end);
    output.push(...(inCode.has(at) ? part : change(part.join("\n")).split("\n")));
  }
  return output;
}

/** Text that is shown as it stands. */
export const withFencesForPre = (rows: readonly string[]) =>
  mapOutsideCode(rows, (text) =>
    text.replace(/^([ \t]*)<pre\b[^>]*>(?:<code\b[^>]*>)?\n?(.*?)\s*(?:<\/code>)?<\/pre>/gims, (_, indent, inner) => {
      const code = withoutTags(inner);
      const fence = fenceAround(code);
      return `\n${[fence, ...code.split("\n"), fence].map((row) => indent + row).join("\n")}\n`;
    }),
  );

/** Nobody sees them in other programs, and somebody has written them. Each is one line. */
const withComments = (text: string) =>
  outsideCode(text, "(?<!\\\\)<!--([^]*?)-->", (_, inner) => {
    const words = inner!.replace(/https?:\/\/[^\s()]+|[\\`*_~^={[$#(<>!%@|]/g, (sign) =>
      sign.length > 1 ? sign : `\\${sign}`,
    );
    return `\\<!--${words.replaceAll("\n", "<br>")}--\\>`;
  });

const withTables = (text: string, pairs: ReadonlySet<string>) =>
  text.replace(/^([ \t]*)<table\b[^>]*>((?:(?!<table\b).)*?)<\/table>/gims, (whole, indent: string, inner: string) => {
    const rows = inner.split(/<tr\b[^>]*>/i).slice(1);
    const cells = rows.map((row) =>
      [...row.matchAll(/<t([hd])\b[^>]*>(.*?)(?=<t[hd]\b|<\/t[hd]>|<\/tr>|$)/gis)].map(([, kind, cell]) => ({
        isName: kind!.toLowerCase() === "h",
        text: readPiece(cell!.trim(), pairs)
          .trim()
          .replace(/\s*\n\s*/g, "<br>")
          .replace(/(?<!\\)\|/g, "\\|"),
      })),
    );
    const width = Math.max(0, ...cells.map((row) => row.length));
    if (width === 0) return whole;
    const hasNames = cells[0]!.every(({ isName }) => isName);
    const texts = [...(hasNames ? [] : [[]]), ...cells].map((row) =>
      Array.from({ length: width }, (_, i) => row[i]?.text ?? ""),
    );
    texts.splice(1, 0, Array(width).fill("---"));
    return `\n${texts.map((row) => `${indent}| ${row.join(" | ")} |`).join("\n")}\n`;
  });

/** Not one that begins something of its own, such as the next entry of the list. */
const rowWithin = /[ \t]*\n(?![ \t]*(?:[-*+>]|\d+[.)]|#{1,6})[ \t])[ \t]*/g;
/** Stands where white space means nothing. */
const EDGE = "\uFDD1";
const startOfRow = /^[ \t]*(?:(?:[-*+>]|\d+[.)])[ \t]+)*/;

/** What stands between blank rows. Where it begins with an element of its own, its rows are one text. */
function readPiece(piece: string, pairs: ReadonlySet<string>): string {
  const [start] = startOfRow.exec(piece)!;
  const indent = " ".repeat(start.length);
  const isBlock = new RegExp(`^</?(?:${blocks}|picture|a|img)\\b`, "i").test(piece.slice(start.length));
  // The rows of a table can't be broken.
  const isTable = /^\s*\|/.test(piece);
  let text = isBlock ? start + piece.slice(start.length).replace(rowWithin, " ") : piece;
  text = outsideCode(text, opening("img"), (all, given) => {
    const { alt = "", src, width = "" } = readAttributes(given);
    const size = /^\d+(?:px)?$/.test(width) ? `${isTable ? "\\" : ""}|${Number.parseInt(width, 10)}` : "";
    return src ? `![${alt.replace(/[[\]|]/g, " ")}${size}](${addressOf(src)})` : all!;
  });
  text = outsideCode(text, `${opening("(?:iframe|video|audio|embed)")}(?:[^<]*</\\w+>)?`, (all, given) => {
    const { src } = readAttributes(given);
    if (!src) return all!;
    return /^https?:/.test(src) ? `<${src}>` : `![](${addressOf(src)})`;
  });
  text = outsideCode(text, `${opening("a")}([^]*?)</a>`, (_, given, inner) => {
    const { href } = readAttributes(given);
    const words = inner!.trim().replace(/\s+/g, " ");
    return href && words ? `[${words}](${addressOf(href)})` : words;
  });
  text = outsideCode(text, "<(code|kbd|samp|tt)>([^`\n]+?)</\\2>", (_, _name, words) =>
    // A link in it counts more.
    words!.includes("](") ? words! : `\`${withoutTags(words!)}\``,
  );
  const edge = (sign = "", breaks = "\n\n") => (isTable ? " " : `${EDGE}${breaks}${indent}${sign}${EDGE}`);
  let depth = 0;
  const spans: boolean[] = [];
  text = outsideCode(text, `(?<!\\\\)<(/?)([a-z][a-z\\d]*)(${attributes})\\s*/?>`, (all, slash, given, values) => {
    const name = given!.toLowerCase();
    const marks = signsOfMarks[name];
    const isPair = pairs.has(name);
    if (marks && isPair) return marks[slash ? 1 : 0];
    if (name === "br") return "<br>";
    if (/^(?:b|i|u|sub|sup)$/.test(name)) return `<${slash}${name}>`;
    if (name === "hr") return edge("---") + edge();
    if (name === "span") {
      // Colors are read with the words.
      const isColored = slash ? spans.pop() : /^ style="[^"]*color/.test(values!);
      if (!slash) spans.push(isColored!);
      if (isColored) return all!;
    }
    if (!isPair && !values && name !== "p") return all!;
    if (wrappers.test(name)) return "";
    if (!blockName.test(name)) return all!;
    if (/^[uo]l$/.test(name)) depth += slash ? -1 : 1;
    if (name === "li" && !slash) return edge(`${"  ".repeat(Math.max(0, depth - 1))}- `, "\n");
    const heading = !slash && /^h(\d)$/.exec(name);
    return edge(heading ? `${"#".repeat(Number(heading[1]))} ` : "");
  });
  return text.replace(new RegExp(`[ \\t]*${EDGE}[ \\t]*(?=\\n)|${EDGE}[ \\t]*`, "g"), "");
}

const withoutTags = (text: string) => decodeEntities(text.replace(/<\/?[a-z][^>]*>/gi, ""), "");

function readAttributes(text = ""): Record<string, string> {
  const found = text.matchAll(/([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|(\S+))/g);
  return Object.fromEntries(
    [...found].map(([, name, double, single, bare]) => [
      name!.toLowerCase(),
      decodeEntities(double ?? single ?? bare!, "").trim(),
    ]),
  );
}

const addressOf = (address: string) => (/[\s()]/.test(address) ? `<${address}>` : address);

const entities: Record<string, string> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: "\u00A0",
  copy: "©",
  reg: "®",
  trade: "™",
  mdash: "—",
  ndash: "–",
  hellip: "…",
  middot: "·",
  bull: "•",
  larr: "←",
  rarr: "→",
  uarr: "↑",
  darr: "↓",
  times: "×",
  laquo: "«",
  raquo: "»",
  deg: "°",
  euro: "€",
};

/** `guard` keeps a sign from meaning something that a text names in this way to show it. */
function decodeEntities(text: string, guard = "\\"): string {
  return outsideCode(text, "(?<!\\\\)&(?:#(\\d{1,7})|#x([\\da-f]{1,6})|([a-z]+));", (whole, decimal, hex, name) => {
    const code = decimal ? Number(decimal) : Number.parseInt(hex ?? "", 16);
    const sign = name ? entities[name] : code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : undefined;
    return sign === undefined ? whole! : /[\\`*_~^={}[\]$#()<>!%@|]/.test(sign) ? guard + sign : sign;
  });
}
