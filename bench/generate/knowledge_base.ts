/*
 * Writes a generated knowledge base straight into SQLite files and puts copies of it where the
 * application finds them at its start. writeKnowledgeBase makes the one file, addToHome copies it
 * into a home folder and lists it there, and addHardDocuments and addCards enlarge such a copy
 * while no application has it open. Rows go in through statements that are prepared once.
 * writeNotes and addCards, which write the most, also drop the indexes first and rebuild them at
 * the end.
 */
import { constants, copyFileSync, mkdirSync, mkdtempSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import SQLite, { type Database } from "better-sqlite3";
import { duplicateKeyStringFor } from "#client/model/zib/derived_fields.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { databaseNamePrefix, getDatabaseName } from "#client/storage/ids/database_name.ts";
import {
  BROWSER_OWNER,
  type KnowledgeBaseRecord,
  LOCAL_KNOWLEDGE_BASE_PREFIX,
} from "#client/storage/ids/knowledge_base_forms.ts";
import { runMigrations } from "#client/storage/local_store/migrations.ts";
import { RowWrites } from "#client/storage/local_store/row_writes.ts";
import { documentTable, localSchemaMigrations } from "#client/storage/local_store/schema.ts";
import { SQLiteDatabaseDirectory } from "#libs/sqlite_server/database_directory.ts";
import { practisedCard } from "./cards.ts";
import { type HardDocuments, type LongDocument, Notebook } from "./notes.ts";
import { Random } from "./random.ts";

const DAY_MS = 86_400_000;
const SETTINGS_TABLE = "local_stored_data";

export interface WrittenKnowledgeBase {
  id: string;
  /**
   * This and the count of cards are also the highest number ids given out, from which additions
   * count on.
   */
  noteCount: number;
  cardCount: number;
  longDocuments: LongDocument[];
}

export interface GeneratedKnowledgeBase extends WrittenKnowledgeBase {
  homeFolder: string;
  /** The folder of its database file. */
  folder: string;
}

/** Writes the database file of a knowledge base whose owner has used it until a day before `now`. */
export async function writeKnowledgeBase(file: string, count: number, now: number): Promise<WrittenKnowledgeBase> {
  const id = `${LOCAL_KNOWLEDGE_BASE_PREFIX}bench${count}`;
  const name = "notes";
  // Beside the target, so that the rename below stays within one file system. A failure before it
  // leaves the target untouched.
  const folder = mkdtempSync(`${file}-`);
  const databases = new SQLiteDatabaseDirectory(folder);
  try {
    await makeTables(databases, name);
    const notebook = new Notebook(new Random(count), id, count, now - DAY_MS);
    const counts = writeNotes(databases.getDb(name), notebook);
    const written = databases.getDbFilePath(name);
    databases.closeAll();
    renameSync(written, file);
    return { id, ...counts, longDocuments: notebook.longDocuments };
  } finally {
    databases.closeAll();
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Puts a copy of the file into a home folder that has no knowledge base yet, as if it came from another computer: the
 * application opens it at its first start.
 */
export async function addToHome(
  homeFolder: string,
  file: string,
  written: WrittenKnowledgeBase,
): Promise<GeneratedKnowledgeBase> {
  const root = path.join(homeFolder, databaseNamePrefix);
  const folder = path.join(root, getDatabaseName(written.id));
  mkdirSync(folder, { recursive: true });
  // Clones the file where the file system can and copies it otherwise. It keeps its name, and the
  // functions below open kessaro.db, so that must be the name of the source as well.
  copyFileSync(file, path.join(folder, path.basename(file)), constants.COPYFILE_FICLONE);
  const databases = new SQLiteDatabaseDirectory(root);
  try {
    const list = getDatabaseName(BROWSER_OWNER);
    await makeTables(databases, list);
    addToList(databases.getDb(list), { _id: written.id, name: "Bench", type: "local", directory: folder });
  } finally {
    databases.closeAll();
  }
  return { ...written, homeFolder, folder };
}

/** Into a copy that no application has opened yet. */
export function addHardDocuments({ id, folder, noteCount, cardCount }: GeneratedKnowledgeBase): HardDocuments {
  const random = new Random(1);
  const named = (name: string, levels: number) => ({ id: random.id(), name, levels, lines: [] });
  const documents = {
    numbered: named("Numbered list", 1),
    referredTo: named("Page with backlinks", 4),
    huge: named("Huge outline", 6),
  };
  const notebook = new Notebook(random, id, 1_000_000, Date.now() - 365 * DAY_MS);
  const database = new SQLite(path.join(folder, "kessaro.db"));
  const [insertZib, insertCard] = [inserter(database, "quanta"), inserter(database, "cards")];
  // One transaction for all: the function it returns is called at once, and an error inside takes
  // back all rows.
  database.transaction(() => {
    for (const { zib, cards } of notebook.writeHardDocuments(documents)) {
      insertZib({ ...zib, ...derivedFields(zib), [X_NUMBER_ID]: ++noteCount });
      for (const card of cards) insertCard({ ...card, [X_NUMBER_ID]: ++cardCount });
    }
  })();
  database.close();
  return documents;
}

/** Gives notes a card that have none, until there are so many. Into a copy that no application has opened yet. */
export function addCards({ id, folder, cardCount }: GeneratedKnowledgeBase, wantedCount: number): void {
  const random = new Random(2);
  const now = Date.now();
  const database = new SQLite(path.join(folder, "kessaro.db"));
  database.pragma("cache_size = -1000000");
  database.pragma("synchronous = OFF");
  const restoreIndexes = dropIndexes(database);
  // A note counts as having a card if its id with .f behind it is in cards. This has to match what
  // cardIdFor makes for the forward type.
  const notes = database.prepare("SELECT _id FROM quanta WHERE _id || '.f' NOT IN (SELECT _id FROM cards) LIMIT ?");
  // SQLite takes a negative LIMIT for none, so without the 0 a knowledge base with cards enough
  // would get one for every note that lacks it. With 120,000 of 300,000 wanted, 180,000 notes are
  // asked for.
  const ids = notes.pluck().all(Math.max(0, wantedCount - cardCount)) as string[];
  const insertCard = inserter(database, "cards");
  database.transaction(() => {
    for (const zibId of ids) {
      // Only the three fields that practisedCard reads. The age is made up here, from a day to a
      // year, and isn't the note's own.
      const note = { _id: zibId, owner: id, createdAt: now - random.between(DAY_MS, 365 * DAY_MS) } as ZibDocument;
      insertCard({ ...practisedCard(random, note, FORWARD_CARD_TYPE, now), [X_NUMBER_ID]: ++cardCount });
    }
  })();
  restoreIndexes();
  database.close();
}

async function makeTables(databases: SQLiteDatabaseDirectory, name: string): Promise<void> {
  const runner = databases.getDbRunner(name);
  const client = {
    run: async (...request: Parameters<typeof runner.run>) =>
      (await runner.run(...request)).result.map(({ rows }) => rows),
  };
  // The lock is passed straight through, so nobody else may migrate the same database meanwhile.
  await runMigrations(client, localSchemaMigrations, { lockFn: (run) => run() });
}

/** In the list by which windows and the SQLite server find local knowledge bases. */
function addToList(database: Database, record: KnowledgeBaseRecord): void {
  database.exec(documentTable(SETTINGS_TABLE));
  const document = { _id: "localKnowledgeBases", owner: BROWSER_OWNER, key: "localKnowledgeBases", value: [record] };
  inserter(database, SETTINGS_TABLE)(document);
}

function writeNotes(database: Database, notebook: Notebook): { noteCount: number; cardCount: number } {
  // Ids are random: the index over them has to stay in memory.
  database.pragma("cache_size = -1000000");
  database.pragma("synchronous = OFF");
  // Without a log, all is written once. A file that isn't finished is thrown away.
  database.pragma("journal_mode = MEMORY");
  const restoreIndexes = dropIndexes(database);
  const insertZib = inserter(database, "quanta");
  const insertCard = inserter(database, "cards");
  let noteCount = 0;
  let cardCount = 0;
  // The start points below are made from the last note, so the notebook has to write at least one.
  let last: ZibDocument | undefined;
  database.exec("BEGIN");
  for (const { zib, cards } of notebook.write()) {
    insertZib({ ...zib, ...derivedFields(zib), [X_NUMBER_ID]: ++noteCount });
    for (const card of cards) insertCard({ ...card, [X_NUMBER_ID]: ++cardCount });
    last = zib;
  }
  const putMetadata = database.prepare("INSERT INTO tiny_graph_metadata (key, value) VALUES (?, 'true')");
  for (const key of ["migrated", "migrated_ids-quanta", "migrated_ids-cards"]) putMetadata.run(key);
  // Every note has its cards and derived fields, so that the worker need not look for notes without.
  const time = last![Y_LAST_LOCAL_TIME];
  const isDoneUpTo = { bottomTime: time, lastFullBottomTime: time, paginationZibId: last!._id, finished: true };
  const putStartPoint = database.prepare("INSERT INTO key_value_store (key, value) VALUES (?, ?)");
  for (const topic of ["cardsOfNotes", "derivedFieldsOfNotes"]) {
    putStartPoint.run(`consumerJobStartPoint.${topic}`, JSON.stringify(isDoneUpTo));
  }
  database.exec("COMMIT");
  restoreIndexes();
  return { noteCount, cardCount };
}

/** Made at the end, they cost a fraction. */
function dropIndexes(database: Database): () => void {
  // Indexes that SQLite makes itself for UNIQUE and PRIMARY KEY have no sql and can't be dropped,
  // so they stay and are kept up during the inserts.
  const rows = database.prepare("SELECT name, sql FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL").all();
  const indexes = rows as { name: string; sql: string }[];
  for (const { name } of indexes) database.exec(`DROP INDEX ${name}`);
  // Has to be called before the database is closed, or the file stays without these indexes. A
  // unique one checks the rows only then, so a duplicate shows up as an error here.
  return () => {
    for (const { sql } of indexes) database.exec(sql);
  };
}

/**
 * The text is prepared once, for a document with nothing but an id. That works as long as
 * insertIfAbsent gives the same text for other documents and only the values differ.
 */
function inserter(database: Database, table: string): (document: StoredDocument) => void {
  const writes = new RowWrites(table);
  const statement = database.prepare(writes.insertIfAbsent({ _id: "" }).text);
  return (document) => void statement.run(writes.insertIfAbsent(document).values);
}

function derivedFields(zib: ZibDocument): Partial<ZibDocument> {
  const duplicateKey = duplicateKeyStringFor(zib.key, zib.parent);
  if (zib.type !== ZibType.CONCEPT || !duplicateKey) return { dup_key: duplicateKey };
  // Takes what follows the first dot: abc.Word gives Word, and word for the name key. Without a
  // dot, indexOf gives -1 and the whole key is kept.
  const text = duplicateKey.slice(duplicateKey.indexOf(".") + 1);
  return { dup_key: duplicateKey, concept_dup_key: text, concept_name_key: text.toLowerCase() };
}
