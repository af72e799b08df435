import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { untilDiskTakesIt } from "../sqlite/refused_writes.ts";
import type { SqlClient } from "./sql_client.ts";
import { repeatWhenInterrupted, runInAtomicTransaction } from "./transaction.ts";

export interface Migration {
  /** Unique within a database, also among the migrations of other modules. They run in its order. */
  id: number;
  name: string;
  up(transaction: SqlClient, options: MigrationOptions): Promise<void>;
}

export interface MigrationOptions {
  /** Keeps other windows out while this one migrates. */
  lockFn<T>(run: () => Promise<T>): Promise<T>;
  onMigrationError?(error: unknown, migration: Migration, appliedIds: number[]): void;
  /** Further values for the migrations. */
  [option: string]: unknown;
}

/** A plugin for a database client: migrates once the database is there, before it answers anybody. */
export function withMigrations({ migrations }: { migrations: Migration[] }, options: MigrationOptions) {
  return <D extends SqlClient & InitializedEvents>(database: D): D => {
    database.events.on("initialized", () => runMigrations(database, migrations, options));
    return database;
  };
}

interface InitializedEvents {
  events: { on(event: "initialized", handler: () => Promise<void>): unknown };
}

/** Brings a database up to date. Each migration is committed together with the note that it was applied, or not at all. */
export async function runMigrations(
  client: SqlClient,
  migrations: Migration[],
  options: MigrationOptions,
): Promise<void> {
  if (migrations.length === 0) return;
  // Nearly always nothing is missing: then no other window waits. Another copy of the application may have the notes.
  const applied = await untilDiskTakesIt(client, () => readApplied(client));
  if (migrations.every(({ id }) => applied.has(id))) return;
  // What was applied until the server ended is noted, and nothing is there by halves.
  await repeatWhenInterrupted(() => options.lockFn(() => applyMissing(client, migrations, options)));
}

async function applyMissing(client: SqlClient, migrations: Migration[], options: MigrationOptions): Promise<void> {
  await runOne(client, MIGRATIONS_TABLE);
  const applied = await readApplied(client);
  for (const migration of migrations.toSorted((a, b) => a.id - b.id)) {
    if (applied.has(migration.id)) continue;
    await apply(client, migration, options, applied);
    applied.add(migration.id);
  }
}

async function readApplied(client: SqlClient): Promise<Set<number>> {
  const isThere = await runOne(client, "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'migrations'");
  if (isThere!.length === 0) return new Set();
  return new Set((await runOne(client, "SELECT id FROM migrations"))!.map(({ id }) => id as number));
}

const MIGRATIONS_TABLE =
  "CREATE TABLE IF NOT EXISTS migrations (id INTEGER PRIMARY KEY, name varchar(20) NOT NULL, migratedAt INTEGER NOT NULL)";

async function apply(client: SqlClient, migration: Migration, options: MigrationOptions, applied: Set<number>) {
  const note = "INSERT INTO migrations (id, name, migratedAt) VALUES (?, ?, ?)";
  try {
    await runInAtomicTransaction(client, async (transaction) => {
      await runOne(transaction, note, [migration.id, migration.name, currentTimeMs()]);
      await migration.up(transaction, options);
    });
  } catch (error) {
    try {
      options.onMigrationError?.(
        error,
        migration,
        [...applied].sort((a, b) => a - b),
      );
    } catch (callbackError) {
      console.error("Migration error callback failed", callbackError);
    }
    throw error;
  }
}

async function runOne(client: SqlClient, text: string, values: (string | number)[] = []) {
  return (await client.run({ type: "usual", values: [{ text, values }] }))[0];
}
