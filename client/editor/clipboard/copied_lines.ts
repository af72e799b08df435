import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { richTextOfLine } from "../line/line_text.ts";
import type { LineText } from "../line/needs.ts";
import type { LineKind } from "./line_kind.ts";

/** A line on its way through the clipboard. */
export interface CopiedLine extends LineText {
  kind?: LineKind;
  children: CopiedLine[];
}

export function countLines(lines: readonly CopiedLine[]): number {
  let count = 0;
  const rest = [lines];
  for (let some = rest.pop(); some; some = rest.pop()) {
    count += some.length;
    for (const { children } of some) if (children.length > 0) rest.push(children);
  }
  return count;
}

/** Puts lines that come one after the other below each other: a line stands below the last one with a smaller level. */
export class LineNesting {
  readonly lines: CopiedLine[] = [];
  private readonly path = [{ level: Number.NEGATIVE_INFINITY, children: this.lines }];

  add(line: CopiedLine, level: number): void {
    while (this.path.at(-1)!.level >= level) this.path.pop();
    this.path.at(-1)!.children.push(line);
    this.path.push({ level, children: line.children });
  }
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

/** The clipboard can hold anything: what is no line is left out. */
export function readLines(value: unknown): CopiedLine[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter((line) => Array.isArray(line?.key))
    .map(({ key, value: back, kind, children }) => ({
      key: key as RichText,
      ...(Array.isArray(back) && { value: back }),
      ...(typeof kind === "object" && kind !== null && { kind }),
      children: readLines(children),
    }));
}
