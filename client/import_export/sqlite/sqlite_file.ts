import * as SQLite from "@journeyapps/wa-sqlite";
import createModule from "@journeyapps/wa-sqlite/dist/wa-sqlite.mjs";
import { MemoryVFS } from "@journeyapps/wa-sqlite/src/examples/MemoryVFS.js";
import type { SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { type FileContent, ReadOnlyFile } from "./read_only_file.ts";

/** Where the engine comes from: its address in a page, its content in Node. */
export type EngineSource = { locateFile(): string } | { wasmBinary: Uint8Array };

export interface OpenDatabase {
  all(sql: string, values?: SqlValue[]): Promise<SqlRow[]>;
  run(sql: string): Promise<void>;
  close(): Promise<void>;
}

export interface DatabaseInMemory extends OpenDatabase {
  /** The database as a file holds it. */
  bytes(): Uint8Array<ArrayBuffer>;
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
  const files = new Files("memory", module);
  if (content) {
    const data = content.byteLength === content.buffer.byteLength ? content.buffer : content.slice().buffer;
    files.mapNameToFile.set(`/${NAME}`, { pathname: `/${NAME}`, flags: 0, size: content.byteLength, data });
  }
  return {
    ...(await open(module, files)),
    bytes() {
      const { data, size } = files.mapNameToFile.get(`/${NAME}`)!;
      return new Uint8Array(data.slice(0, size));
    },
  };
}

/** A database of any size, of which only what is asked for comes into memory. Nothing can be written to it. */
export async function openDatabaseForReading(source: EngineSource, content: FileContent): Promise<OpenDatabase> {
  const module = await createModule(source);
  return open(module, new ReadOnlyFile(module, content));
}

async function open(module: object, files: SQLiteVFS): Promise<OpenDatabase> {
  const engine = SQLite.Factory(module);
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
    close: async () => void (await engine.close(database)),
  };
}
