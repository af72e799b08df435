import type { IQuery } from "#libs/shared/sqlite_wire.ts";

/** A query batch that failed. It reads like the underlying failure and knows the database. */
export class QueryRunError extends Error {
  override readonly name = "QueryRunError";

  constructor(
    failure: unknown,
    readonly dbName: string,
    readonly queries: readonly IQuery[],
  ) {
    super(failure instanceof Error ? failure.message : String(failure), { cause: failure });
    if (failure instanceof Error) this.stack = failure.stack;
  }
}
