import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import type { ITransactionOpts, QueryBatch, SqlRow } from "#libs/shared/sqlite_wire.ts";
import { generateId } from "../ids/document_id.ts";
import { QueryRunError } from "../jobs/query_run_error.ts";
import { untilDiskTakesIt } from "./refused_writes.ts";
import { type Statement, toQuery } from "./sql.ts";
import { isReading } from "./sqlite_server_backend.ts";

const NOTHING: QueryBatch = { type: "usual", values: [] };

export interface DatabaseBackend {
  run(queries: QueryBatch, transactionOpts?: ITransactionOpts): Promise<SqlRow[][]>;
}

/** The client of one database. Failures carry the database's name and the statements. */
export class SqliteDatabase {
  private ambient?: AmbientTransaction;
  /** Where the rest of each transaction has to go, whichever ambient one begins or ends meanwhile. */
  private readonly placesById = new Map<string, DatabaseBackend>();
  /** While another transaction has come into the ambient one and is not whole yet. */
  private readonly isJoined = new SimpleFlag("joinedTransactions");

  constructor(
    readonly name: string,
    private readonly backend: DatabaseBackend,
  ) {}

  get isInTransaction(): boolean {
    return this.ambient !== undefined;
  }

  /** The rows of each statement, in order. */
  async run(batch: QueryBatch, transactionOpts?: ITransactionOpts): Promise<SqlRow[][]> {
    const send = () =>
      transactionOpts
        ? this.sendPart(batch, transactionOpts)
        : (this.ambient ?? this.backend).run(batch, transactionOpts);
    try {
      // A failed batch leaves nothing behind, but it ends the transaction to which it belongs.
      return await (transactionOpts || this.ambient || isReading(batch) ? send() : untilDiskTakesIt(this, send));
    } catch (error) {
      throw new QueryRunError(error, this.name, batch.type === "usual" ? batch.values : [batch.query]);
    }
  }

  async query<T = SqlRow>(statement: Statement): Promise<T[]> {
    const [rows = []] = await this.run({ type: "usual", values: [toQuery(statement)] });
    return rows as T[];
  }

  /**
   * Runs `body` in one transaction that everything sent to this database meanwhile joins, transactions of others too.
   * Whatever fails in between undoes all of it.
   */
  async runInAmbientTransaction<T>(body: () => Promise<T>): Promise<T> {
    if (this.ambient) throw new Error(`${this.name} is in an ambient transaction already`);
    const transaction = new AmbientTransaction(this.backend);
    this.ambient = transaction;
    try {
      const result = await body();
      while (this.isJoined.triggered) await this.isJoined.waitUntilFalse();
      this.ambient = undefined;
      await transaction.end("last");
      return result;
    } catch (failure) {
      this.ambient = undefined;
      // The server has already undone a transaction in which a statement failed.
      await transaction.end("rollback").catch(() => {});
      throw failure;
    }
  }

  /** The server runs nothing else before it has the rest of what it has begun. */
  private async sendPart(batch: QueryBatch, options: ITransactionOpts): Promise<SqlRow[][]> {
    const { transactionId, first, last, rollback } = options;
    if (first) this.notePlace(transactionId, this.ambient ?? this.backend);
    const place = this.placesById.get(transactionId) ?? this.ambient ?? this.backend;
    let isOver = rollback;
    try {
      const rows = await place.run(batch, options);
      isOver ||= last;
      return rows;
    } finally {
      if (isOver) this.notePlace(transactionId, undefined);
    }
  }

  private notePlace(transactionId: string, place: DatabaseBackend | undefined): void {
    if (place) this.placesById.set(transactionId, place);
    else this.placesById.delete(transactionId);
    this.isJoined.set([...this.placesById.values()].some((each) => each === this.ambient));
  }
}

class AmbientTransaction implements DatabaseBackend {
  private readonly transactionId = generateId();
  private hasBegun = false;
  /** The server takes batches in the order of their arrival, and the first one must come first. */
  private lastSent: Promise<unknown> = Promise.resolve();

  constructor(private readonly backend: DatabaseBackend) {}

  run(batch: QueryBatch, inner?: ITransactionOpts): Promise<SqlRow[][]> {
    return inner?.rollback ? this.send(NOTHING, { rollback: true }) : this.send(batch);
  }

  async end(how: "last" | "rollback"): Promise<void> {
    await this.lastSent;
    if (this.hasBegun) await this.send(NOTHING, { [how]: true });
  }

  private send(batch: QueryBatch, end?: Partial<ITransactionOpts>): Promise<SqlRow[][]> {
    const sent = this.lastSent.then(() => {
      const first = !this.hasBegun;
      this.hasBegun = true;
      return this.backend.run(batch, { transactionId: this.transactionId, first, ...end });
    });
    // Whoever sent it hears of it, not the next batch.
    this.lastSent = sent.catch(() => {});
    return sent;
  }
}
