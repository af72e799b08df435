/** The cells of a copied table, row by row. All rows have as many as the longest. */
export function parseTabSeparatedRows(text: string): string[][] {
  const rows = text.split(/\r?\n/).map((row) => row.split("\t"));
  const width = Math.max(...rows.map((row) => row.length));
  return rows.map((row) => [...row, ...Array<string>(width - row.length).fill("")]);
}
