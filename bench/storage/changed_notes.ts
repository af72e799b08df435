/*
 * Times the changing of up to 100,000 notes and their way into SQLite, first through the client's
 * own collection and store queue, then through a plain better-sqlite3 loop. Both passes go over
 * the same document objects and apply the same `change`, so the work on the notes themselves is
 * alike and the difference lies in how they are written. The plain loop has a copy of the database
 * to itself. The first pass may take twice as long as the second.
 */
import { copyFileSync, cpSync } from "node:fs";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import { type StoredDocument, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { OwnershipLevel } from "#client/storage/ids/ownership.ts";
import { getActiveJobs__SLOW__ } from "#client/storage/jobs/job_tracker.ts";
import { setSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { BenchRun } from "../bench_run.ts";
import { type Result, timeOf } from "../measurement.ts";

const NOTES = 100_000;
const CHANGED_FIELDS = [ZibFieldKeys.KEY, Y_LAST_LOCAL_TIME];

/** How fast many changed notes reach the disk: the heavy worker's way, against a loop that does nothing else. */
export async function measureChangedNotes(run: BenchRun): Promise<Result[]> {
  const { id, homeFolder, folder } = await run.knowledgeBase(Math.min(run.notes, NOTES));
  const file = path.join(folder, "kessaro.db");
  run.say("writing changed notes");
  // Copied before the server starts and before a note is changed, so the plain loop later updates
  // rows that the first pass has not touched.
  copyFileSync(file, `${file}.bare`);
  const server = await TestServer.start();
  try {
    // It holds the list that tells where the knowledge base is.
    cpSync(
      path.join(homeFolder, "kessaro", "kessaro-browser"),
      path.join(server.homeFolder, "kessaro", "kessaro-browser"),
      {
        recursive: true,
      },
    );
    const notes = await openNotes(server, id);
    const documents = notes.ReactiveStore.everyRawDoc();
    const ours = await timeOf(() => {
      // The changing and queueing count too, as does the flush, whose promise is handed back to
      // `timeOf`.
      for (const document of documents) {
        change(document);
        notes.storeQueue.addPaths(document._id, CHANGED_FIELDS);
      }
      return getDatabaseCache().flushToDatabaseStore("bench");
    });
    // The documents already carry the first pass's change: "Cell" became "Cell again" and is now
    // written as "Cell again again".
    const baseline = await timeOf(() => writeBare(`${file}.bare`, documents));
    const count = documents.length.toLocaleString("en");
    return [{ what: `writing ${count} changed notes`, unit: "ms", ours, baseline, budget: baseline * 2 }];
  } finally {
    // What follows a flush still reads.
    while (getActiveJobs__SLOW__(Number.POSITIVE_INFINITY).length > 0) await sleep(50);
    await server.stop();
  }
}

async function openNotes(server: TestServer, owner: string): Promise<ClientCollection<StoredDocument>> {
  const { port, authToken } = server;
  setSqliteServerState({ type: "started", port, authToken, pid: port, managerId: "" });
  const notes = new ClientCollection<StoredDocument>({
    collectionName: "quanta",
    owner,
    ownershipLevel: OwnershipLevel.KNOWLEDGEBASE,
    transformFunction: (document) => document,
  });
  // `everyRawDoc` is read right after this without waiting, so the documents must be in memory by
  // now.
  await notes.hasLoadedReactiveStoreFlag.waitUntilTrue();
  return notes;
}

function change(document: StoredDocument): void {
  document[ZibFieldKeys.KEY] = [`${document[ZibFieldKeys.KEY]?.[0]} again`];
  document[Y_LAST_LOCAL_TIME] = Date.now();
}

function writeBare(file: string, documents: StoredDocument[]): void {
  const bare = new Database(file);
  bare.pragma("journal_mode = WAL");
  bare.pragma("synchronous = NORMAL");
  const update = bare.prepare("UPDATE quanta SET y = ?, doc = ? WHERE _id = ?");
  // One transaction around the loop; otherwise SQLite would commit after each update, and the
  // baseline would measure commits.
  bare.transaction(() => {
    for (const document of documents) {
      change(document);
      update.run(document[Y_LAST_LOCAL_TIME], JSON.stringify(document), document._id);
    }
  })();
  bare.close();
}
