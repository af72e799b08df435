import type { Block } from "./blocks.ts";
import { decodeEntities, decodeEntity, ENTITY, withoutTags } from "./entities.ts";
import { isWordSign } from "./reading.ts";
import { replaceInWords } from "./words.ts";

/** Attributes that stand without a value. */
const switches =
  "allowfullscreen|async|autoplay|checked|compact|controls|defer|disabled|download|hidden|ismap|loop|multiple|muted|nowrap|open|playsinline|readonly|required|reversed|selected";
const value = String.raw`\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>]+)`;
/** Beside quoted values, any word may be one. "a<b and c>d" has none. */
const attributes = String.raw`(?:(?=[^<>]*=\s*["'])(?:\s+[^\s=<>"'/]+(?:${value})?)*|(?:\s+(?:[^\s=<>"'/]+${value}|(?:${switches})(?=[\s/>])))*)`;
const opening = (name: string) => `(?<!\\\\)<${name}(${attributes})\\s*/?>`;

/** Where a page begins another paragraph. */
const blocks =
  "p|div|center|details|summary|section|article|header|footer|main|nav|aside|figure|figcaption|address|blockquote|dl|dt|dd|ul|ol|li|table|thead|tbody|tfoot|caption|tr|td|th|h[1-6]";
const blockName = new RegExp(`^(?:${blocks})$`);
const edgesOfBlocks = new RegExp(`\\s*(</?(?:${blocks}|hr)\\b[^>]*>)\\s*`, "i");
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
export function withoutElements(blocks: readonly Block[]): Block[] {
  const isRow = (block: Block | undefined) => typeof block === "string";
  const pairs = pairsIn(blocks.filter(isRow).join("\n"));
  const output: Block[] = [];
  for (let at = 0, end = 0; at < blocks.length; at = end) {
    while (end === at || (isRow(blocks[at]) && isRow(blocks[end]))) end++;
    const part = blocks.slice(at, end);
    output.push(...(isRow(part[0]) ? readRows(part.join("\n"), pairs).split("\n") : part));
  }
  return output;
}

function readRows(text: string, pairs: ReadonlySet<string>): string {
  if (!/[<&]/.test(text)) return text;
  const pieces = withTables(withComments(text), pairs).split(/(\n(?:[ \t]*\n)+)/);
  const read = pieces.map((piece) => (piece.includes("<") ? readPiece(piece, pairs) : piece)).join("");
  return replaceInWords(read, ENTITY, ([sign]) => decodeEntity(sign));
}

/** Nobody sees them in other programs, and somebody has written them. Each is one line. */
const withComments = (text: string) =>
  replaceInWords(text, "(?<!\\\\)<!--([^]*?)-->", ([, inner]) => {
    const words = inner.replace(/https?:\/\/[^\s()]+|[\\`*_~^={[$#(<>!%@|]/g, (sign) =>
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
  text = replaceInWords(text, opening("img"), ([all, given]) => {
    const { alt = "", src, width = "" } = readAttributes(given);
    const size = /^\d+(?:px)?$/.test(width) ? `${isTable ? "\\" : ""}|${Number.parseInt(width, 10)}` : "";
    return src ? `![${alt.replace(/[[\]|]/g, " ")}${size}](${addressOf(src)})` : all;
  });
  text = replaceInWords(text, `${opening("(?:iframe|video|audio|embed)")}(?:[^<]*</\\w+>)?`, ([all, given]) => {
    const { src } = readAttributes(given);
    if (!src) return all;
    return /^https?:/.test(src) ? `<${src}>` : `![](${addressOf(src)})`;
  });
  text = replaceInWords(text, `${opening("a")}([^]*?)</a>`, ([, given, inner]) => {
    const { href } = readAttributes(given);
    const words = inner.trim().replace(/\s+/g, " ");
    if (!href) return words;
    // A link may stand around a heading and more, while here it is part of a line.
    const pieces = words.split(edgesOfBlocks);
    const hasWords = (piece: string) => withoutTags(piece).trim() !== "";
    return pieces.map((piece) => (hasWords(piece) ? `[${piece}](${addressOf(href)})` : piece)).join("");
  });
  text = replaceInWords(text, "<(code|kbd|samp|tt)>([^`\n]+?)</\\1>", ([, , words]) =>
    // A link in it counts more.
    words.includes("](") ? words : `\`${withoutTags(words)}\``,
  );
  const edge = (sign = "", breaks = "\n\n") => (isTable ? " " : `${EDGE}${breaks}${indent}${sign}${EDGE}`);
  let depth = 0;
  const spans: boolean[] = [];
  const closed = pairsIn(text);
  text = replaceInWords(text, `(?<!\\\\)<(/?)([a-z][a-z\\d]*)(${attributes})\\s*/?>`, (found) => {
    const [all, slash, written, values] = found;
    const name = written.toLowerCase();
    const marks = signsOfMarks[name];
    const isPair = pairs.has(name);
    // "n<p" compares, while "H<sub>2</sub>O" goes on with an element.
    const isInWord = isWordSign(found.input[found.index - 1]);
    if (isInWord && name !== "br" && !slash && !values && !closed.has(name)) return all;
    if (marks && isPair) return marks[slash ? 1 : 0];
    if (name === "br") return "<br>";
    if (/^(?:b|i|u|sub|sup)$/.test(name)) return `<${slash}${name}>`;
    if (name === "hr") return edge("---") + edge();
    if (name === "span") {
      // Colors are read with the words.
      const isColored = slash ? spans.pop() : /^ style="[^"]*color/.test(values);
      if (!slash) spans.push(isColored!);
      if (isColored) return all;
    }
    if (!isPair && !values && name !== "p") return all;
    if (wrappers.test(name)) return "";
    if (!blockName.test(name)) return all;
    if (/^[uo]l$/.test(name)) depth += slash ? -1 : 1;
    if (name === "li" && !slash) return edge(`${"  ".repeat(Math.max(0, depth - 1))}- `, "\n");
    const heading = !slash && /^h(\d)$/.exec(name);
    return edge(heading ? `${"#".repeat(Number(heading[1]))} ` : "");
  });
  return text.replace(new RegExp(`[ \\t]*${EDGE}[ \\t]*(?=\\n)|${EDGE}[ \\t]*`, "g"), "");
}

function readAttributes(text = ""): Record<string, string> {
  const found = text.matchAll(/([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|(\S+))/g);
  return Object.fromEntries(
    [...found].map(([, name, double, single, bare]) => [
      name!.toLowerCase(),
      decodeEntities(double ?? single ?? bare!).trim(),
    ]),
  );
}

const addressOf = (address: string) => (/[\s()]/.test(address) ? `<${address}>` : address);
