import type { StoredDocument } from "#client/records/document_fields.ts";
import { decodeStoredRow } from "#client/storage/local_store/stored_row.ts";
import { type DatabaseInMemory, type EngineSource, openDatabaseInMemory } from "../anki/sqlite_in_memory.ts";
import type { Backup } from "./backup_reader.ts";

const DOCUMENTS_IN_A_BATCH = 500;

/** The database of a knowledge base, as the application copies it every day. */
export class DatabaseBackup implements Backup {
  private constructor(
    private readonly database: DatabaseInMemory,
    private readonly tables: ReadonlySet<unknown>,
  ) {}

  static async open(content: Uint8Array<ArrayBuffer>, engine: EngineSource): Promise<DatabaseBackup> {
    // It says that it has a log beside it, which nobody in memory can open. A copy has none.
    content.fill(1, 18, 20);
    const database = await openDatabaseInMemory(engine, content);
    const rows = await database.all("SELECT name FROM sqlite_schema WHERE type = 'table'");
    return new DatabaseBackup(database, new Set(rows.map(({ name }) => name)));
  }

  has(name: string): boolean {
    return this.tables.has(tableOf(name));
  }

  async *documents(name: string): AsyncGenerator<StoredDocument[]> {
    if (!this.has(name)) return;
    const text = `SELECT _id, x, doc FROM ${tableOf(name)} WHERE _id > ? ORDER BY _id LIMIT ${DOCUMENTS_IN_A_BATCH}`;
    for (let last = ""; ; ) {
      const rows = await this.database.all(text, [last]);
      if (rows.length === 0) return;
      last = String(rows.at(-1)!._id);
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
