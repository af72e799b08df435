/*
 * Reads text row by row and hands each line, with a numeric level, to one `LineNesting`, whose
 * `lines` become the result. Headings get levels 1 to 6; other rows get 10 plus their indentation,
 * so "\tb" has level 14. A fenced block is gathered whole, and the loop goes on after its end.
 */
import { TimeSlices } from "#client/model/time_slices.ts";
import { type CopiedLine, LineNesting } from "./copied_lines.ts";
import type { LineKind } from "./line_kind.ts";
import { lineOf, takeAnswersFromBelow } from "./line_syntax.ts";

/** Lines under headings stand below them, so they are further in than any heading. */
export const BELOW_HEADINGS = 10;

/**
 * Cuts a text into lines. Indentation makes levels; headings, lists, to-dos, quotes, tables and blocks of code are read as
 * Markdown writes them. What a list belongs to is the line before it.
 */
export async function textToLineTree(text: string, slices = new TimeSlices()): Promise<CopiedLine[]> {
  const nesting = new LineNesting();
  const all: CopiedLine[] = [];
  const rows = text.split(/\r\n?|\n/);
  for (let at = 0; at < rows.length; at++) {
    const row = rows[at];
    const content = row.trim();
    const level = BELOW_HEADINGS + indentOf(row);
    const fence = /^(```+|~~~+)\s*([\w+#-]*)[^`]*$/.exec(content);
    if (fence) {
      // The closing row must repeat the opening signs exactly. Without one, the block runs to the
      // last row.
      const end = rows.findIndex((other, index) => index > at && other.trim() === fence[1]);
      const last = end < 0 ? rows.length : end;
      nesting.add(codeLine(rows.slice(at + 1, last), indentOf(row), fence[2]), level);
      at = last;
    } else if (content && !isTableRule(content)) {
      const { line, level: own } = readRow(content, level);
      nesting.add(line, own);
      all.push(line);
    }
    await slices.pause();
  }
  // Waits until all rows are nested, since a line's children come after it.
  all.forEach(takeAnswersFromBelow);
  return nesting.lines;
}

const listSign = /^(?:[-*+•◦▪‣–]|(\d{1,9})[.)])(?:\s+|$)/;

function readRow(content: string, level: number): { line: CopiedLine; level: number } {
  const heading = /^(#{1,6})\s+(.*?)\s*#*$/.exec(content);
  if (heading) return { line: lineOf([heading[2]], { headingLevel: heading[1].length }), level: heading[1].length };
  // Comes before the list signs: "- - -" would otherwise be a list line with the text "- -".
  if (/^([-*_])(\s*\1){2,}$/.test(content))
    return { line: { key: [], kind: { isDivider: true }, children: [] }, level };
  const kind: LineKind = {};
  let text = content;
  if (/^>(\s|$)/.test(text)) {
    kind.isQuote = true;
    text = text.replace(/^>\s*/, "");
  }
  const sign = listSign.exec(text);
  if (sign?.[1]) kind.isListItem = true;
  if (sign) text = text.slice(sign[0].length);
  if (/^\|.*\|$/.test(text))
    text = text
      .slice(1, -1)
      .split("|")
      .map((cell) => cell.trim())
      .join(" | ");
  // A list at the indentation of the line before it goes below that line: 10.5 against 10. One
  // more space makes 11, which is further in still.
  return { line: lineOf([text], kind), level: sign ? level + 0.5 : level };
}

export function codeLine(rows: readonly string[], indent: number, codeLanguage = ""): CopiedLine {
  const text = rows.map((row) => row.slice(Math.min(indent, indentOf(row)))).join("\n");
  return { key: text ? [text] : [], kind: { codeLanguage }, children: [] };
}

function isTableRule(content: string): boolean {
  // Needs two cells or more, so a lone "---" is left for the divider.
  return /^\|?\s*:?-{2,}:?\s*(\|\s*:?-{2,}:?\s*)+\|?$/.test(content);
}

function indentOf(row: string): number {
  let indent = 0;
  for (const character of row) {
    if (character === "\t") indent += 4;
    else if (/\s/.test(character)) indent++;
    else break;
  }
  return indent;
}
