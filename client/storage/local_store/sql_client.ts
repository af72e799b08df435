import type { ITransactionOpts, QueryBatch, SqlRow } from "#libs/shared/sqlite_wire.ts";

/** The connection to one SQLite database, as far as the local store needs it. */
export interface SqlClient {
  readonly name?: string;
  /** The rows of each statement, in order. */
  run(batch: QueryBatch, transactionOpts?: ITransactionOpts): Promise<SqlRow[][]>;
  /** All that it runs belongs to a larger transaction, which ends with the first failure. */
  readonly isInTransaction?: boolean;
}
