/** Cells as spreadsheet programs write them: tabs between, one row per line, quotes around what holds either. */
export function textOfCells(rows: readonly (readonly string[])[]): string {
  const quoted = (text: string) => (/[\t\n\r"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
  return rows.map((cells) => cells.map(quoted).join("\t")).join("\n");
}

/** Rows are filled up to one width. */
export function parseTabSeparatedRows(text: string): string[][] {
  const rows: string[][] = [[]];
  let cell = "";
  let isQuoted = false;
  const source = text.replaceAll("\r\n", "\n").replace(/\n$/, "");
  for (let at = 0; at < source.length; at++) {
    const sign = source[at]!;
    if (isQuoted && sign === '"' && source[at + 1] === '"') {
      cell += sign;
      at++;
    } else if (sign === '"' && (isQuoted || cell === "") && (isQuoted || closesLater(source, at))) isQuoted = !isQuoted;
    else if (!isQuoted && (sign === "\t" || sign === "\n")) {
      rows.at(-1)!.push(cell);
      cell = "";
      if (sign === "\n") rows.push([]);
    } else cell += sign;
  }
  rows.at(-1)!.push(cell);
  const width = Math.max(...rows.map(({ length }) => length));
  return rows.map((cells) => [...cells, ...Array<string>(width - cells.length).fill("")]);
}

/** A quote at the beginning of a cell may also be the user's own. */
function closesLater(text: string, at: number): boolean {
  return /^(?:[^"]|"")*"(?:[\t\n]|$)/.test(text.slice(at + 1));
}
