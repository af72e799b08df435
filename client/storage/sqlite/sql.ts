import tag, { empty, join, type RawValue, raw, Sql } from "sql-template-tag";
import type { IQuery, SqlValue } from "#libs/shared/sqlite_wire.ts";

export type { Sql };

/** What a statement can be given as: made with `sql`, or its text with a `?` for each value. */
export type Statement = Sql | { text: string; values: readonly unknown[] };

/**
 * Makes a statement from a template. Embedded values become parameters, embedded statements become part of the text.
 * `raw` puts a text in verbatim: only for names of tables and columns that the program chose.
 */
export const sql = Object.assign((texts: readonly string[], ...values: RawValue[]) => tag(texts, ...values), {
  raw,
  /** A list of values for `IN (…)`; an empty one gives an empty text, which there matches nothing. */
  join: (values: readonly RawValue[], separator = ", ") => (values.length ? join(values, separator) : empty),
  empty,
});

export function toQuery(statement: Statement): IQuery {
  // The tag's own `text` numbers its places, which SQLite would take for names.
  const text = statement instanceof Sql ? statement.sql : statement.text;
  return { text, values: statement.values.map(toSqlValue) };
}

function toSqlValue(value: unknown): SqlValue {
  if (value === undefined || value === null) return null;
  if (typeof value === "boolean") return value ? 1 : 0;
  if (typeof value === "number" || typeof value === "string") return value;
  throw new Error(`A SQL statement cannot be given a value of the type ${typeof value}`);
}
