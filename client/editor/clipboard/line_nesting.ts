import type { CopiedLine } from "./copied_lines.ts";

export function countLines(lines: readonly CopiedLine[]): number {
  let count = 0;
  const rest = [lines];
  for (let some = rest.pop(); some; some = rest.pop()) {
    count += some.length;
    for (const { children } of some) if (children.length > 0) rest.push(children);
  }
  return count;
}

/**
 * Puts lines that come one after the other below each other: a line stands below the last one with a smaller level. What shows no
 * lines below itself gets none.
 */
export class LineNesting {
  readonly lines: CopiedLine[] = [];
  private readonly path = [{ level: Number.NEGATIVE_INFINITY, children: this.lines }];

  add(line: CopiedLine, level: number, { isTableRow = false } = {}): void {
    this.leave(level);
    this.path.at(-1)!.children.push(line);
    const { codeLanguage, isDivider, table } = line.kind ?? {};
    if (codeLanguage === undefined && !isDivider && !table && !isTableRow)
      this.path.push({ level, children: line.children });
  }

  /** No line stands below those of this level, or a higher one, any more. */
  leave(level: number): void {
    while (this.path.at(-1)!.level >= level) this.path.pop();
  }
}

/** Lines under headings stand below them, so they are further in than any heading. */
export const BELOW_HEADINGS = 10;

export function indentOf(row: string): number {
  let indent = 0;
  for (const character of row) {
    if (character === "\t") indent += 4;
    else if (/\s/.test(character)) indent++;
    else break;
  }
  return indent;
}

/** `indent`: so many blanks before each row belong to the text around the code. */
export function codeLine(rows: readonly string[], codeLanguage: string, indent = 0): CopiedLine {
  const text = rows.map((row) => row.slice(Math.min(indent, row.length - row.trimStart().length))).join("\n");
  return { key: text ? [text] : [], kind: { codeLanguage }, children: [] };
}
