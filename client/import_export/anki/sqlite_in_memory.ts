import * as SQLite from "@journeyapps/wa-sqlite";
import createModule from "@journeyapps/wa-sqlite/dist/wa-sqlite.mjs";
import { MemoryVFS } from "@journeyapps/wa-sqlite/src/examples/MemoryVFS.js";
import type { SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";

/** Where the engine comes from: its address in a page, its content in Node. */
export type EngineSource = { locateFile(): string } | { wasmBinary: Uint8Array };

export interface DatabaseInMemory {
  all(sql: string, values?: SqlValue[]): Promise<SqlRow[]>;
  run(sql: string): Promise<void>;
  /** The database as a file holds it. */
  bytes(): Uint8Array<ArrayBuffer>;
  close(): Promise<void>;
}

const NAME = "collection";
/** The package's own types leave its parameters out. */
const Files = MemoryVFS as unknown as new (name: string, module: object) => MemoryVFS;

/** A database that lies in memory as a whole. Without `content` it is a new one. */
export async function openDatabaseInMemory(
  source: EngineSource,
  content?: Uint8Array<ArrayBuffer>,
): Promise<DatabaseInMemory> {
  const module = await createModule(source);
  const engine = SQLite.Factory(module);
  const files = new Files("memory", module);
  if (content) {
    const data = content.byteLength === content.buffer.byteLength ? content.buffer : content.slice().buffer;
    files.mapNameToFile.set(`/${NAME}`, { pathname: `/${NAME}`, flags: 0, size: content.byteLength, data });
  }
  engine.vfs_register(files, true);
  const database = await engine.open_v2(NAME);
  return {
    async all(sql, values = []) {
      const rows: SqlRow[] = [];
      for await (const statement of engine.statements(database, sql)) {
        engine.bind_collection(statement, values as SQLiteCompatibleType[]);
        const names = engine.column_names(statement);
        while ((await engine.step(statement)) === SQLite.SQLITE_ROW) {
          const row = engine.row(statement) as SqlValue[];
          rows.push(Object.fromEntries(names.map((name, index) => [name, row[index]!])));
        }
      }
      return rows;
    },
    run: async (sql) => void (await engine.exec(database, sql)),
    bytes() {
      const { data, size } = files.mapNameToFile.get(`/${NAME}`)!;
      return new Uint8Array(data.slice(0, size));
    },
    close: async () => void (await engine.close(database)),
  };
}
