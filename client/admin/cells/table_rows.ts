/**
 * Picks and orders the rows of a table without touching the array it was given. The query first
 * narrows the rows, then the column named by the sorting puts them in order. Without a sorting, or
 * with a key that no column has, the found rows keep their order.
 */
export interface Sorting {
  /** Of the column. */
  key: string;
  isAscending: boolean;
}

interface ValueColumn<Row> {
  key: string;
  value(row: Row): string | number | undefined;
}

/** The rows in which all words of the query stand, in order. Rows without a value come last, whichever way. */
export function chosenRows<Row>(
  rows: readonly Row[],
  columns: readonly ValueColumn<Row>[],
  query: string,
  sorting?: Sorting,
): readonly Row[] {
  // A blank query splits into empty strings; dropping them leaves no words, and so every row.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  // Searches the raw values of all columns, not what the cells show: 1000 is found by "1000", not
  // by "1,000".
  const textOf = (row: Row) =>
    columns
      .map(({ value }) => value(row) ?? "")
      .join(" ")
      .toLowerCase();
  const found = words.length === 0 ? rows : rows.filter((row) => words.every((word) => textOf(row).includes(word)));
  const column = sorting && columns.find(({ key }) => key === sorting.key);
  if (!column) return found;
  const direction = sorting.isAscending ? 1 : -1;
  return found.toSorted((a, b) => {
    const [first, second] = [column.value(a), column.value(b)];
    // Stands apart from `direction`, so that turning the order round does not bring missing values
    // to the top. If just the first is missing this gives 1, and if both are, 0.
    if (first === undefined || second === undefined) return Number(first === undefined) - Number(second === undefined);
    return direction * compare(first, second);
  });
}

function compare(a: string | number, b: string | number): number {
  if (typeof a === "number" && typeof b === "number") return a - b;
  // With `numeric`, "lesson 2" comes before "lesson 10".
  return String(a).localeCompare(String(b), undefined, { numeric: true });
}
