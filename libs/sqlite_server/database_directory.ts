import { existsSync, mkdirSync, renameSync, rmSync, statfsSync, statSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { isNotedInFormerHome, type NotedFolder } from "#libs/shared/moved_home.ts";
import { QueryRunner } from "#libs/shared/query_runner.ts";
import { FILE_MISSING, FOLDER_MISSING, NEW_DATABASE_FILE, type OpenTransaction } from "#libs/shared/sqlite_wire.ts";
import { missesBackup } from "./backup_retention.ts";
import { loadChineseTokenizer } from "./chinese_tokenizer.ts";
import { flushToDiskAtOnce, isUnopened, nameAside, putLogAside } from "./database_file.ts";
import { FolderClaim } from "./folder_claim.ts";
import { HeldFile } from "./held_file.ts";
import { nativeOperations } from "./native_operations.ts";
import { sendErrorToRenderer } from "./parent_process.ts";
import { openCopy, removeCopy, stateOnDisk, takesFiles } from "./protected_folder.ts";
import { Readers } from "./readers.ts";

const SQLITE_DB_NAME = "kessaro.db";
const BROWSER_DATASTORE_NAME = "kessaro-browser";
const LOCAL_KNOWLEDGE_BASE = "kessaro-local";
const ROOM_TO_OPEN = 1_000_000;
/** Of whoever uses the program without an account. */
const SETTINGS = "kessaro-me";

export interface ClosedDatabase {
  file: string;
  settingsFile?: string;
}

interface OpenDatabase {
  connection: Database.Database;
  /** Nothing for a copy: the disk of its original may be taken away. */
  file?: HeldFile;
  runner: QueryRunner;
  missedBackup: boolean;
  /** The folder took nothing: `connection` is to a copy, of the file as it was in this state. */
  copiedState?: string;
}

interface LeftDatabase {
  file: string;
  missedBackup: boolean;
  /** What was on the disk when it was closed, or when it was last used if the disk had gone by then. */
  state?: string;
}

/**
 * The open databases by name. One is opened on its first use and stays open until somebody closes it. On a disk that people may want to
 * take along, it is closed as soon as nobody uses it.
 */
export class SQLiteDatabaseDirectory {
  private readonly openDatabases = new Map<string, OpenDatabase>();
  /** Those that may be written by another computer until somebody asks for them again. */
  private readonly leftDatabases = new Map<string, LeftDatabase>();
  readonly readers = new Readers();
  /** Databases whose file is being replaced. A connection made now would go on using the old file. */
  private readonly keptClosed = new Set<string>();
  private readonly claim: FolderClaim;
  /** Copies of the application with other home folders may list a knowledge base of this computer, too: its folder is claimed by itself. */
  private readonly claimsByName = new Map<string, FolderClaim>();
  private hasFoundRoot = false;
  /** For good. */
  isClosed = false;
  /** As the last backup was asked for. Nothing before the first one. */
  isSignedIn?: boolean;

  /** `rootFolder` holds one folder for each database. */
  constructor(readonly rootFolder: string) {
    this.claim = new FolderClaim(rootFolder);
  }

  getDb(name: string): Database.Database {
    return this.open(name).connection;
  }

  /** What further connections can open. The copy of a database whose folder takes nothing has lost its name: there is only ours. */
  fileForOthers(name: string): string | undefined {
    const { connection, copiedState } = this.open(name);
    return copiedState === undefined ? connection.name : undefined;
  }

  getDbRunner(name: string): QueryRunner {
    return this.open(name).runner;
  }

  /** Fails when another computer has written to the notes since the window or worker has read them. */
  admitReader(reader: string, name: string): void {
    this.open(name);
    this.readers.admit(reader, name);
  }

  /** Answers once for each opening whether the last backup lacks something that was written before. */
  takeMissedBackup(name: string): boolean {
    const database = this.open(name);
    const { missedBackup } = database;
    database.missedBackup = false;
    return missedBackup;
  }

  getDbFilePath(name: string): string {
    return path.join(this.getDatabasePath(name), SQLITE_DB_NAME);
  }

  /** The folder of the database: its own beneath the root, or the one that the user chose for a local knowledge base. */
  getDatabasePath(name: string): string {
    if (!name) throw new Error("DatabaseName could not be undefined");
    const folder = path.join(this.rootFolder, name.replace(/[\s/]/g, "_"));
    if (name.startsWith(LOCAL_KNOWLEDGE_BASE)) {
      const listed = this.findLocalKnowledgeBase(name);
      if (listed?.directory && !(isNotedInFormerHome(listed, folder) && existsSync(folder))) return listed.directory;
    }
    if (path.dirname(folder) !== path.normalize(this.rootFolder)) throw new Error(`Invalid database name: ${name}`);
    return folder;
  }

  /** For notes that are only on this computer. With an account, its settings are in use, which lie beside its own notes. */
  settingsFileOf(name: string): string | undefined {
    const isSignedIn = this.isSignedIn ?? !this.openDatabases.has(SETTINGS);
    return name.startsWith(LOCAL_KNOWLEDGE_BASE) && !isSignedIn ? this.getDbFilePath(SETTINGS) : undefined;
  }

  hasOpenTransaction(name: string, transactionId: string): boolean {
    return this.openDatabases.get(name)?.runner.isTransactionOpen(transactionId) ?? false;
  }

  openTransactions(name: string): OpenTransaction[] {
    return this.openDatabases.get(name)?.runner.openTransactions() ?? [];
  }

  /** Does nothing when the database is not open. */
  closeDb(name: string): void {
    try {
      this.closeFile(name);
    } finally {
      this.releaseFolder(name);
    }
  }

  /** Nobody else can open it before `releaseFolder`. */
  private closeFile(name: string): void {
    const database = this.openDatabases.get(name);
    if (!database) return;
    this.openDatabases.delete(name);
    database.runner.close(`The database ${name} was closed`);
    database.connection.close();
    database.file?.release();
    if (database.copiedState !== undefined) removeCopy(database.connection);
  }

  private releaseFolder(name: string): void {
    this.claimsByName.get(name)?.release();
    this.claimsByName.delete(name);
  }

  /** The system ejects no disk on which one of them is open. That of a copy has none. */
  onDisksOfTheirOwn(): string[] {
    const root = path.join(this.rootFolder, path.sep);
    const found = [...this.openDatabases].filter(
      ([, { file, connection }]) => file && !connection.name.startsWith(root),
    );
    return found.map(([name]) => name);
  }

  /** Until somebody asks for it again. Not during a transaction, nor when the file was deleted: only the engine has it then. */
  leaveUnused(name: string): void {
    const { connection, runner, file } = this.openDatabases.get(name)!;
    if (connection.inTransaction || runner.openTransactions().length > 0 || file?.isDeleted()) return;
    const isThere = file?.answers() && file.isInItsPlace();
    this.leave(name, () => (isThere ? stateOnDisk(connection.name) : file?.state));
  }

  /** Only an open one, and only its own file: the backups stay. */
  deleteDatabase(name: string): void {
    const database = this.openDatabases.get(name);
    if (!database) return;
    if (database.copiedState !== undefined) throw new Error(`EROFS: the folder of ${name} takes no changes`);
    this.closeDb(name);
    // Before anybody can open it again: what they wrote would go with it.
    rmSync(database.connection.name, { force: true });
  }

  /** For the end of the process: nothing can be opened afterwards. Answers what was open, and what was left before. */
  closeAll(): ClosedDatabase[] {
    this.isClosed = true;
    const written = [...this.openDatabases].filter(([, { copiedState }]) => copiedState === undefined);
    const files = [
      ...written.map(([name, { connection }]) => [name, connection.name] as const),
      ...[...this.leftDatabases].map(([name, { file }]) => [name, file] as const),
    ];
    const closed = files.map(([name, file]) => ({ file, settingsFile: this.settingsFileOf(name) }));
    for (const name of [...this.openDatabases.keys()]) {
      try {
        this.closeDb(name);
      } catch (error) {
        console.error("Failed to close db", name, error);
      }
    }
    this.claim.release();
    return closed;
  }

  /** Closes the database and refuses to open it until `run` has ended. */
  async whileClosed<T>(name: string, run: () => Promise<T>): Promise<T> {
    this.keptClosed.add(name);
    try {
      this.closeFile(name);
      return await run();
    } finally {
      this.releaseFolder(name);
      this.keptClosed.delete(name);
    }
  }

  /**
   * Puts the file of a database that cannot be used out of the way, and answers where it lies now. Until the next start nobody opens
   * the database: whoever still asks for it would make an empty one. A failure leaves everything as it was.
   */
  moveAside(name: string): string {
    this.closeDb(name);
    const file = this.getDbFilePath(name);
    const target = nameAside(file);
    const moved: string[] = [];
    try {
      // The log goes first: left alone it would be taken for that of the next database.
      for (const suffix of ["-wal", "-shm", ""]) {
        if (!existsSync(file + suffix)) continue;
        renameSync(file + suffix, target + suffix);
        moved.push(suffix);
      }
    } catch (error) {
      // Without its log a database lacks what was written last.
      for (const suffix of moved) renameSync(target + suffix, file + suffix);
      throw error;
    }
    this.keptClosed.add(name);
    return target;
  }

  /** The state of a database, for the report of a failed query. */
  getQueryDiagnostics(name: string, sqliteErrorCode?: string): Record<string, unknown> {
    const connection = this.openDatabases.get(name)?.connection;
    if (!connection) return { nativeDatabaseCached: false };
    return {
      nativeDatabaseCached: true,
      nativeDatabaseOpen: connection.open,
      nativeDatabaseReadonly: connection.readonly,
      nativeTransactionActive: connection.inTransaction,
      ...(connection.open && sqliteErrorCode === "SQLITE_ERROR" && findMainTables(connection)),
    };
  }

  private open(name: string): OpenDatabase {
    const database = this.openDatabases.get(name);
    if (database?.file) {
      const { file, connection } = database;
      const answers = file.answers();
      if ((answers && file.isInItsPlace()) || connection.inTransaction) return database;
      if (answers && !file.hasGone()) this.leaveLostFile(name, connection);
      else this.leave(name, () => file.state);
    } else if (database) {
      if (!this.mayLeaveCopy(name, database)) return database;
      this.leave(name, () => database.copiedState);
    }
    if (this.isClosed) throw new Error("The SQLite server is shutting down");
    if (this.keptClosed.has(name)) throw new Error(`The database ${name} is being replaced`);
    const folder = this.getDatabasePath(name);
    if (name.startsWith(LOCAL_KNOWLEDGE_BASE)) requireNotes(folder);
    else this.makeFolder(folder);
    this.claim.take();
    const place = path.join(folder, SQLITE_DB_NAME);
    const isProtected = existsSync(place) && !takesFiles(place);
    // Where a copy is read, the disk of the original may be taken away.
    const claim = isProtected ? undefined : this.claimOf(name);
    claim?.take();
    try {
      return this.openFile(name, place, isProtected);
    } catch (error) {
      claim?.release();
      throw error;
    }
  }

  private openFile(name: string, place: string, isProtected: boolean): OpenDatabase {
    const state = stateOnDisk(place);
    const left = this.leftDatabases.get(name);
    const isAsLeft = left?.state === state;
    const missedBackup = isAsLeft ? left!.missedBackup : missesBackup(place);
    const copiedState = isProtected ? state : undefined;
    const connection = copiedState === undefined ? openSQLiteForDatabase(place) : openCopy(place);
    const file = copiedState === undefined ? new HeldFile(place) : undefined;
    const runner = new QueryRunner(name, nativeOperations(connection));
    const opened = { connection, file, runner, missedBackup, copiedState };
    this.openDatabases.set(name, opened);
    this.leftDatabases.delete(name);
    if (left && !isAsLeft) this.readers.noteChange(name);
    return opened;
  }

  /** Closes it and notes its state, so that its next opening notices what another computer has written meanwhile. */
  private leave(name: string, findState: () => string | undefined): void {
    const { connection, missedBackup } = this.openDatabases.get(name)!;
    try {
      this.closeFile(name);
      // What another copy of the application writes from now on must not count as known.
      this.leftDatabases.set(name, { file: connection.name, missedBackup, state: findState() });
    } finally {
      this.releaseFolder(name);
    }
  }

  /** Nothing for notes of an account: they lie nowhere else. One that was refused is kept, since a new one would wait again. */
  private claimOf(name: string): FolderClaim | undefined {
    if (!name.startsWith(LOCAL_KNOWLEDGE_BASE)) return undefined;
    const claim = this.claimsByName.get(name) ?? new FolderClaim(this.getDatabasePath(name));
    this.claimsByName.set(name, claim);
    return claim;
  }

  /**
   * Once the folder can be written and nobody else has it. While the disk is away, the copy is all there is: an empty database would
   * take its place.
   */
  private mayLeaveCopy(name: string, { connection }: OpenDatabase): boolean {
    if (connection.inTransaction || !takesFiles(this.getDbFilePath(name))) return false;
    return this.claim.tryToTake() && this.claimOf(name)?.tryToTake() !== false;
  }

  /** Once the root is gone, or when something else is in its place, all notes are missing: whoever puts them back needs the place. */
  private makeFolder(folder: string): void {
    const areNotesMissing = (cause?: unknown) => new Error(`${FOLDER_MISSING}"${this.rootFolder}"`, { cause });
    if (this.hasFoundRoot && !existsSync(this.rootFolder)) throw areNotesMissing();
    mkdirSync(path.dirname(this.rootFolder), { recursive: true });
    try {
      // One by one: making several at once does not tell of a protected disk.
      for (const each of [this.rootFolder, folder]) if (!existsSync(each)) mkdirSync(each);
      this.hasFoundRoot = true;
    } catch (error) {
      const isInTheWay = ["EEXIST", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "");
      throw isInTheWay ? areNotesMissing(error) : error;
    }
  }

  /** What was deleted is written anew as long as it can be read. */
  private leaveLostFile(name: string, connection: Database.Database): void {
    console.warn("The file of an open database was deleted and is written anew:", name);
    mkdirSync(path.dirname(connection.name), { recursive: true });
    const copy = `${connection.name}.copy`;
    rmSync(copy, { force: true });
    // Not by way of memory: no buffer takes what is larger than two gigabytes.
    connection.prepare("VACUUM INTO ?").run(copy);
    flushToDiskAtOnce(copy);
    this.closeDb(name);
    for (const rest of ["-wal", "-shm"]) rmSync(connection.name + rest, { force: true });
    if (existsSync(connection.name)) putAside(connection.name);
    renameSync(copy, connection.name);
  }

  private findLocalKnowledgeBase(name: string): NotedFolder | undefined {
    try {
      const rows = this.getDb(BROWSER_DATASTORE_NAME).prepare("SELECT doc FROM local_stored_data").all();
      const records = (rows as { doc: string }[]).map((row) => JSON.parse(row.doc));
      const knowledgeBases: ({ _id: string } & NotedFolder)[] =
        records.find((record) => record.key === "localKnowledgeBases")?.value ?? [];
      return knowledgeBases.find(({ _id }) => _id === databaseNameToKnowledgeBaseId(name));
    } catch (error) {
      throw new Error(`Cannot open local knowledge base: ${name} Error: ${(error as Error).message}`, { cause: error });
    }
  }
}

function databaseNameToKnowledgeBaseId(name: string): string {
  return name.replace("kessaro-", "");
}

/**
 * What a knowledge base on this computer lacks was moved, or its disk is not connected: an empty database in its place would look as if
 * all notes were lost.
 */
function requireNotes(folder: string): void {
  if (!existsSync(folder) || !statSync(folder).isDirectory()) throw new Error(`${FOLDER_MISSING}"${folder}"`);
  const file = path.join(folder, SQLITE_DB_NAME);
  const isThere = existsSync(file) ? statSync(file).size > 0 : existsSync(path.join(folder, NEW_DATABASE_FILE));
  if (!isThere) throw new Error(`${FILE_MISSING}"${file}"`);
}

/** Somebody has put another file in the place of an open database: a backup, perhaps, or notes from another computer. */
function putAside(file: string): void {
  const target = nameAside(file);
  renameSync(file, target);
  sendErrorToRenderer(
    `Another file was put in the place of your notes while Kessaro was open. It is here now: ${target}. To use it, close Kessaro first.`,
  );
}

function openSQLiteForDatabase(file: string): Database.Database {
  if (!existsSync(file)) makeDatabase(file);
  else if (isUnopened(file)) putLogAside(file);
  const connection = new Database(file);
  try {
    loadChineseTokenizer(connection);
    connection.pragma("journal_mode = WAL");
    connection.pragma("synchronous = NORMAL");
    connection.pragma("cache_size = -64000");
    return connection;
  } catch (error) {
    connection.close();
    throw isForWantOfRoom(error, file) ? new Error("database or disk is full", { cause: error }) : error;
  }
}

/** Of the files that it needs beside the database, the engine says only that it could not write them. */
function isForWantOfRoom(error: unknown, file: string): boolean {
  if (!(error instanceof Database.SqliteError) || !/IOERR|CANTOPEN/.test(error.code)) return false;
  const { bavail, bsize } = statfsSync(path.dirname(file));
  return bavail * bsize < ROOM_TO_OPEN;
}

/** It gets its name once it is a database. What the engine has left of an earlier one would be played into it. */
function makeDatabase(file: string): void {
  const unfinished = path.join(path.dirname(file), NEW_DATABASE_FILE);
  const connection = new Database(unfinished);
  try {
    connection.pragma("journal_mode = WAL");
  } finally {
    connection.close();
  }
  putLogAside(file);
  renameSync(unfinished, file);
}

function findMainTables(connection: Database.Database): Record<string, unknown> {
  try {
    const names = connection.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
    return {
      nativeHasQuanta: names.includes("quanta"),
      nativeHasMissingIdsQuanta: names.includes("missing_ids_quanta"),
      nativeHasUserData: names.includes("user_data"),
    };
  } catch (error) {
    return {
      nativeSchemaReadErrorName: error instanceof Error ? error.name : "NonError",
      nativeSchemaReadErrorCode: error instanceof Database.SqliteError ? error.code : undefined,
    };
  }
}
