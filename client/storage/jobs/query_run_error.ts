import type { IQuery } from "#libs/shared/sqlite_wire.ts";

/**
 * A query batch that failed. It reads like the underlying failure and knows the database. Errors go into logs that are sent to
 * whoever helps, so it keeps the statements alone: their values are what the user has written.
 */
export class QueryRunError extends Error {
  override readonly name = "QueryRunError";
  readonly statements: readonly string[];

  constructor(
    failure: unknown,
    readonly dbName: string,
    queries: readonly IQuery[],
  ) {
    super(failure instanceof Error ? failure.message : String(failure), { cause: failure });
    this.statements = queries.map(({ text }) => text);
    if (failure instanceof Error) this.stack = failure.stack;
  }
}
