import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { richTextOfLine } from "../line/line_text.ts";
import type { LineText } from "../needs.ts";

/** A line on its way through the clipboard. */
export interface CopiedLine extends LineText {
  children: CopiedLine[];
}

export function linesToText(lines: readonly CopiedLine[], depth = 0): string {
  return lines
    .map((line) => {
      const own = `${"    ".repeat(depth)}- ${RichTextStore.toString(richTextOfLine(line))}`;
      return line.children.length > 0 ? `${own}\n${linesToText(line.children, depth + 1)}` : own;
    })
    .join("\n");
}

export function linesToHtml(lines: readonly CopiedLine[]): string {
  const items = lines.map((line) => {
    const below = line.children.length > 0 ? linesToHtml(line.children) : "";
    return `<li>${RichTextStore.toHTML(richTextOfLine(line))}${below}</li>`;
  });
  return `<ul>${items.join("")}</ul>`;
}

/** Nothing for a text of one line, which belongs into a line. Indentation makes levels, and list signs go. */
export function linesFromText(text: string): CopiedLine[] | undefined {
  const rows = text.split(/\r?\n/).filter((row) => row.trim());
  if (rows.length < 2) return undefined;
  const lines: CopiedLine[] = [];
  const path: { indent: number; children: CopiedLine[] }[] = [{ indent: -1, children: lines }];
  for (const row of rows) {
    const indent = row.replaceAll("\t", "    ").search(/\S/);
    while (path.at(-1)!.indent >= indent) path.pop();
    const line: CopiedLine = { key: [row.trim().replace(/^[-*•]\s+/, "")], children: [] };
    path.at(-1)!.children.push(line);
    path.push({ indent, children: line.children });
  }
  return lines;
}

/** The clipboard can hold anything: what is no line is left out. */
export function readLines(value: unknown): CopiedLine[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter((line) => Array.isArray(line?.key))
    .map(({ key, value: back, children }) => ({
      key,
      ...(Array.isArray(back) && { value: back }),
      children: readLines(children),
    }));
}
