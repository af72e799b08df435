/*
 * Takes the requests for queries, backups, replacement and debug information, and passes each
 * through the gate of the database it names. Behind the gate, queries go either to the database's
 * own runner or, for reads that allow it, to SideReads on the file. The directory of databases is
 * shared by all of them and holds connections, transactions and known readers. closeUnused has to
 * be called from outside at intervals, and relies on the same gates to tell how long a database
 * was idle.
 */
import { useSequentialQueries } from "#libs/shared/query_runner_writes.ts";
import type {
  BackupRequest,
  IExecQueriesCommand,
  QueryBatch,
  QueryResult,
  QueryRunnerDebugInfo,
  ReplaceDatabaseRequest,
} from "#libs/shared/sqlite_wire.ts";
import { backUpBeforeReplacement, backUpDatabase, thinOutBackups } from "./backup.ts";
import { loadChineseDictionaries } from "./chinese_tokenizer.ts";
import type { SQLiteDatabaseDirectory } from "./database_directory.ts";
import { replaceDatabaseFile } from "./database_replacement.ts";
import { OperationGate } from "./operation_gate.ts";
import { SideReads } from "./side_reads.ts";

const LONGEST_UNUSED_MS = 60_000;

/** What the server does for the pages. While a database is replaced, everything else that concerns it waits. */
export class DatabaseCommands {
  private readonly sideReads = new SideReads();
  private readonly gatesByDatabase = new Map<string, OperationGate>();

  constructor(private readonly databases: SQLiteDatabaseDirectory) {}

  async handleQueries(command: IExecQueriesCommand): Promise<QueryResult> {
    const { dbName, queries, transactionOpts, reader } = command;
    // Taken before the gate, so the duration includes the time that a command waits there.
    const startedAt = Date.now();
    // A function and not a value: a transaction may begin or end while the command waits, and the
    // answer has to fit the moment when the gate asks.
    const continuesTransaction = () =>
      transactionOpts !== undefined && this.databases.hasOpenTransaction(dbName, transactionOpts.transactionId);
    const { performance, ...reply } = await this.gateOf(dbName).run(() => {
      // Within the same turn at the gate as the queries, and before them: a reader whose notes are
      // out of date gets an error here, and nothing is run. A command without a reader is not
      // checked.
      if (reader) this.databases.admitReader(reader, dbName);
      const hasTransaction = transactionOpts !== undefined;
      if (useSequentialQueries(queries, hasTransaction)) {
        return this.databases.getDbRunner(dbName).run(queries, transactionOpts);
      }
      return this.read(dbName, queries);
    }, continuesTransaction);
    const duration = Date.now() - startedAt;
    if (duration > 1000) {
      // Many systems keep what programs print. The values are people's notes.
      const statements = queries.type === "usual" ? queries.values.slice(0, 100) : [queries.query];
      // Equal texts are printed once: a batch of 100 inserts with the same statement gives a
      // single entry.
      const texts = [...new Set(statements.map(({ text }) => text))].join("; ");
      console.log("Query took", duration, `${dbName}: ${texts.slice(0, 1000)}...`, duration);
    }
    return { ...reply, performance: { ...performance, totalTime: 0 } };
  }

  private async read(dbName: string, queries: QueryBatch) {
    const aside = queries.type === "usual" && queries.aside ? queries.values : undefined;
    // Without a file that others may open, a read meant for aside falls through to the server's
    // own connection below.
    const file = aside && this.databases.fileForOthers(dbName);
    const performance = { blockTime: -1 };
    if (file) return { result: await this.sideReads.run(file, aside), performance };
    const result = await this.databases.getDbRunner(dbName).runQueries(queries);
    // True for a transaction of any caller on this database, not just of the one that reads.
    return { result, performance, isInTransaction: this.databases.openTransactions(dbName).length > 0 };
  }

  handleBackup({ dbName, onlyIfMissed, isBeforeReplacement, isSignedIn, ...settings }: BackupRequest): Promise<void> {
    // Set at once, without waiting at the gate, and for the whole directory, not just this
    // database.
    this.databases.isSignedIn = isSignedIn;
    return this.gateOf(dbName).run(() => {
      const connection = this.databases.getDb(dbName);
      const folder = this.databases.getDatabasePath(dbName);
      const database = { connection, folder, settingsFile: this.databases.settingsFileOf(dbName) };
      // takeMissedBackup is asked only if onlyIfMissed is set. If no backup was missed, old ones
      // are still thinned out, and isBeforeReplacement has no effect.
      if (onlyIfMissed && !this.databases.takeMissedBackup(dbName)) return thinOutBackups(folder, settings);
      if (isBeforeReplacement) return backUpBeforeReplacement(database);
      return backUpDatabase(database, this.databases.rootFolder, settings);
    });
  }

  loadChineseFTSTokenizer(dbName: string): Promise<void> {
    return this.gateOf(dbName).run(async () => loadChineseDictionaries(this.databases.getDb(dbName)));
  }

  replaceAndLoadDBFromURL({ dbName, signedURL }: ReplaceDatabaseRequest): Promise<void> {
    // `replace`, unlike `run`, keeps other commands for this database out meanwhile. Other
    // databases have gates of their own and go on.
    return this.gateOf(dbName).replace(() => replaceDatabaseFile(this.databases, dbName, signedURL));
  }

  getDebugInfo(dbName: string): Promise<QueryRunnerDebugInfo> {
    return this.gateOf(dbName).run(async () => this.databases.getDbRunner(dbName).debugInfo());
  }

  /** Called again and again. Whoever wants to take a disk along need not end the application. */
  closeUnused(): void {
    for (const name of this.databases.onDisksOfTheirOwn()) {
      if (!this.gateOf(name).isUnusedFor(LONGEST_UNUSED_MS)) continue;
      // Caught for each database, so that one that fails to close does not keep the rest open.
      // Nothing is awaited since the gate was asked, so no command can slip in between.
      try {
        this.databases.leaveUnused(name);
      } catch (error) {
        console.warn("Notes that nobody uses could not be closed", name, error);
      }
    }
  }

  private gateOf(dbName: string): OperationGate {
    // There must be one gate for each name, kept for good: with a second one, a replacement would
    // not hold back commands that wait at the first.
    const gate = this.gatesByDatabase.get(dbName) ?? new OperationGate();
    this.gatesByDatabase.set(dbName, gate);
    return gate;
  }
}
