import type { IQuery, SqlRow } from "#libs/shared/sqlite_wire.ts";

const READERS = 4;

/** The rows of a table in a few parts, to be read at the same time. */
export async function stretchesOf(
  table: string,
  query: (query: IQuery) => Promise<SqlRow[]>,
): Promise<{ after: number; end: number }[]> {
  const [row] = await query({ text: `SELECT ifnull(max(rowid), 0) AS newest FROM ${table}`, values: [] });
  const place = (index: number) => Math.floor(((row!.newest as number) * index) / READERS);
  return Array.from({ length: READERS }, (_, index) => {
    // What is written meanwhile belongs to the last one.
    return { after: place(index), end: index + 1 < READERS ? place(index + 1) : Number.MAX_SAFE_INTEGER };
  });
}
