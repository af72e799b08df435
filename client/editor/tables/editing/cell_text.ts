/** Cells as spreadsheet programs write them: tabs between, one row per line, quotes around what holds either. */
export function textOfCells(rows: readonly (readonly string[])[]): string {
  const quoted = (text: string) => (/[\t\n\r"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
  return rows.map((cells) => cells.map(quoted).join("\t")).join("\n");
}

/** The text is cells and nothing else, as spreadsheet programs copy them: words have no tabs, or not in each row. */
export function areCells(text: string): boolean {
  const [first, ...others] = readRows(text);
  return first!.length > 1 && others.every(({ length }) => length === first!.length);
}

/** Rows are filled up to one width. */
export function parseTabSeparatedRows(text: string): string[][] {
  const rows = readRows(text);
  const width = Math.max(...rows.map(({ length }) => length));
  return rows.map((cells) => [...cells, ...Array<string>(width - cells.length).fill("")]);
}

function readRows(text: string): string[][] {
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
  return rows;
}

/** A quote at the beginning of a cell may also be the user's own. */
function closesLater(text: string, at: number): boolean {
  return /^(?:[^"]|"")*"(?:[\t\n]|$)/.test(text.slice(at + 1));
}
