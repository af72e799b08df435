import type { StoredDocument } from "#client/records/document_fields.ts";
import { decodeStoredRow } from "#client/storage/local_store/stored_row.ts";
import type { SqlValue } from "#libs/shared/sqlite_wire.ts";
import type { FileContent } from "../sqlite/read_only_file.ts";
import { type EngineSource, type OpenDatabase, openDatabaseForReading } from "../sqlite/sqlite_file.ts";
import type { Backup } from "./backup_reader.ts";

const DOCUMENTS_IN_A_BATCH = 500;

/** The database of a knowledge base, as the application copies it every day. */
export class DatabaseBackup implements Backup {
  private constructor(
    private readonly database: OpenDatabase,
    private readonly tables: ReadonlySet<unknown>,
  ) {}

  static async open({ size, read }: FileContent, engine: EngineSource): Promise<DatabaseBackup> {
    // It says that it has a log beside it, which nobody can open here. A copy has none.
    const readWithoutLog = (start: number, end: number) =>
      start === 0 ? read(start, end).fill(1, 18, 20) : read(start, end);
    const database = await openDatabaseForReading(engine, { size, read: readWithoutLog });
    const rows = await database.all("SELECT name FROM sqlite_schema WHERE type = 'table'");
    return new DatabaseBackup(database, new Set(rows.map(({ name }) => name)));
  }

  has(name: string): boolean {
    return this.tables.has(tableOf(name));
  }

  async *documents(name: string): AsyncGenerator<StoredDocument[]> {
    if (!this.has(name)) return;
    // As they lie on the disk: by their ids, each would be somewhere else in the file.
    const text = `SELECT rowid AS place, x, doc FROM ${tableOf(name)} WHERE rowid > ? ORDER BY rowid LIMIT ${DOCUMENTS_IN_A_BATCH}`;
    for (let last: SqlValue = 0; ; ) {
      const rows = await this.database.all(text, [last]);
      if (rows.length === 0) return;
      last = rows.at(-1)!.place!;
      yield rows.map(decodeStoredRow);
    }
  }

  async allDocuments(name: string): Promise<StoredDocument[]> {
    const all: StoredDocument[] = [];
    for await (const batch of this.documents(name)) all.push(...batch);
    return all;
  }

  close(): Promise<void> {
    return this.database.close();
  }
}

/** A JSON backup has its own name for notes. */
function tableOf(member: string): string {
  const name = member.replace(/\.json$/, "");
  return name === "zib" ? "quanta" : name;
}
