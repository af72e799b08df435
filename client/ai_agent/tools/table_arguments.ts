/*
 * Checks the table arguments a model gives and turns their rows into plain texts or named rows.
 * Both row functions pass object rows through matchCellsToColumns, which brings loosely written
 * keys back to the exact column names. The check of the schema uses rowsOfTable itself, so it
 * judges a row's name by the same rules that later produce it. The first column is special
 * throughout: it holds the name of the row.
 */
import { z } from "zod";
import type { TableRow } from "../drafts/agent_card.ts";

const cell = z.union([z.string(), z.array(z.string())]);
type Cells = Readonly<Record<string, z.infer<typeof cell>>>;

const fields = z.object({
  id: z.string().optional(),
  title: z.string().optional(),
  columns: z
    .array(
      z.object({
        name: z.string().trim().min(1),
        type: z.enum(["text", "single_select", "multi_select"]).optional().catch(undefined),
        options: z.array(z.string()).optional(),
        shouldAIAutofill: z.boolean().optional(),
        shouldEnableTTS: z.boolean().optional(),
        shouldEnableCards: z.boolean().optional(),
        cardDirection: z.enum(["forward", "backward", "both"]).optional().catch(undefined),
      }),
    )
    .min(1),
  rows: z.array(
    z.union([
      z.string(),
      z.object({ name: z.string().optional(), cells: z.record(z.string(), z.unknown()).default({}) }),
    ]),
  ),
});

type TableArguments = z.infer<typeof fields>;

export const tableArguments = fields.superRefine(({ id, title, columns, rows }, { addIssue }) => {
  if (!id && !title) addIssue({ code: "custom", message: "Provide id or title.", path: ["title"] });
  // With the head taken off, the index of a line is again the index of its row, which the path of
  // the issue relies on.
  const [, ...lines] = rowsOfTable(columns, rows);
  for (const [index, [first]] of lines.entries()) {
    // An empty string is accepted as a blank row; only an object without a name is an error.
    if (first !== "" || typeof rows[index] === "string") continue;
    const message = "Each row must include a name or primary-column cell value.";
    addIssue({ code: "custom", message, path: ["rows", index] });
  }
});

/** For a table whose columns have types: every row with a name, and its cells under the exact names of the columns. */
export function namedRowsOfTable(columns: TableArguments["columns"], rows: TableArguments["rows"]): TableRow[] {
  const names = columns.map(({ name }) => name);
  return rows.map((row) => {
    if (typeof row === "string") return { name: row, cells: {} };
    // The first column is taken out of the cells, since its text becomes the name and would
    // otherwise appear twice.
    const { [names[0]!]: first, ...cells } = matchCellsToColumns(row.cells, names);
    return { name: textOf(first) || (row.name?.trim() ?? ""), cells };
  });
}

/** The texts of a table, its head first. A row without a cell in the first column has its name there. */
export function rowsOfTable(columns: TableArguments["columns"], rows: TableArguments["rows"]): string[][] {
  const names = columns.map(({ name }) => name);
  const lines = rows.map((row) => {
    // With three columns, "Emma" becomes ["Emma", "", ""], so all lines have equal length.
    if (typeof row === "string") return [row, ...names.slice(1).map(() => "")];
    const cells = matchCellsToColumns(row.cells, names);
    return names.map((name, i) => textOf(cells[name]) || (i === 0 ? (row.name?.trim() ?? "") : ""));
  });
  return [names, ...lines];
}

/**
 * ["a", "b"] becomes "a, b"; a missing cell or an empty list becomes "".
 */
const textOf = (value: z.infer<typeof cell> | undefined) => [value ?? ""].flat().join(", ").trim();

const strict = (name: string) => name.trim().toLowerCase();
const loose = (name: string) => strict(name).replace(/[^\p{L}\p{N}]/gu, "");

/** Models don't always write the names of columns as they gave them. The closest match counts, and of equal ones the first. */
export function matchCellsToColumns(cells: Readonly<Record<string, unknown>>, columns: readonly string[]): Cells {
  const found = new Map<string, { value: z.infer<typeof cell>; strength: number }>();
  for (const [key, given] of Object.entries(cells)) {
    const value = Array.isArray(given) ? given.filter((each) => typeof each === "string") : given;
    // Numbers, booleans and null are skipped, which leaves their cell empty.
    if (typeof value !== "string" && !Array.isArray(value)) continue;
    // From strongest to weakest: equal but for case and outer blanks, equal in letters and digits,
    // and a key "name" for the first column. A key of symbols alone skips the second step, or it
    // would match any column made only of symbols.
    const match =
      nameAt(
        columns.findIndex((name) => strict(name) === strict(key)),
        3,
      ) ??
      nameAt(loose(key) === "" ? -1 : columns.findIndex((name) => loose(name) === loose(key)), 2) ??
      (loose(key) === "name" ? nameAt(0, 1) : undefined);
    // For a column "Due Date", the key "due date" (3) beats "Due_Date" (2) in either order. Equal
    // strength doesn't replace, so the first stays.
    if (match && match.strength > (found.get(match.name)?.strength ?? 0)) {
      found.set(match.name, { value, strength: match.strength });
    }
  }
  return Object.fromEntries([...found].map(([name, { value }]) => [name, value]));

  // A failed findIndex gives -1, where no column is, so the result is undefined and the next match
  // is tried.
  function nameAt(index: number, strength: number) {
    const name = columns[index];
    return name === undefined ? undefined : { name, strength };
  }
}
