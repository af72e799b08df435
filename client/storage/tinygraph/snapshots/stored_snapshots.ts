import { captureException } from "#client/diagnostics/error_reporter.ts";
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { orAfter, waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { surroundings } from "../../locks/needs.ts";
import type { Graph } from "../core/graph.ts";
import { readSnapshot, SNAPSHOT_VERSION, versionsMatch } from "../core/snapshot.ts";
import type { GraphSnapshot, TinyGraph } from "../tiny_graph.ts";
import { BlobStreamReader } from "./blob_reader.ts";
import { getTinyGraphMetadataValue, setTinyGraphMetadataValue } from "./metadata.ts";
import {
  moveTinyGraphBlob,
  noteBuiltVersion,
  readHighestBuiltVersion,
  readTinyGraphBlob,
  storeTinyGraphBlob,
} from "./snapshot_store.ts";

/** How long reading may stand still. */
const STALLED_MS = 12_000;

/** The current snapshot and earlier ones, the newest first. */
const generations = ["", "_backup", "_backup2", "_backup3"];

function keyOf(graph: TinyGraph, generation: string): string {
  return `${graph.storageID}${generation}_blocks_v2`;
}

export async function storeSnapshot(graph: TinyGraph, snapshot: GraphSnapshot): Promise<void> {
  await storeTinyGraphBlob(keyOf(graph, ""), snapshot.blob, SNAPSHOT_VERSION);
  graph.noteStoredSnapshot(snapshot);
  await noteBuiltVersion(graph.knowledgeBaseId, SNAPSHOT_VERSION);
}

/**
 * Puts the last snapshot into the graph and answers its bytes. The database may be a backup, or have come from another
 * computer: a snapshot that it does not know tells of documents that it never had, and an earlier one has to serve. Without
 * any the graph stays empty and everything is read.
 */
export async function restoreSnapshot(graph: TinyGraph, database: KnownSnapshots): Promise<Blob | undefined> {
  const isForeign = ({ flushTime }: Stored) =>
    (database.flushTime > 0 && flushTime > database.flushTime) ||
    (database.snapshotTimes !== undefined && !database.snapshotTimes.includes(flushTime));
  const current = (await takeReadAhead(graph, database.flushTime)) ?? (await readGeneration(graph, generations[0]!));
  if (!current) return undefined;
  localStorageIfAny()?.setItem(LAST_KEY, keyOf(graph, ""));
  if (!isForeign(current)) {
    graph.restore(current.graph, current.flushTime);
    return current.blob;
  }
  captureException(new Error("[TinyGraph] The wasm graph had a newer flush time than the SQL DB"));
  for (const generation of generations.slice(1)) {
    const backup = await readGeneration(graph, generation);
    if (!backup || isForeign(backup)) continue;
    addInMemoryLog("tinygraph", "Loaded from a backup", { generation, flushTime: backup.flushTime });
    graph.restore(backup.graph, backup.flushTime);
    return undefined;
  }
  addInMemoryLog("tinygraph", "No backup can be used: reading all documents", { ...database });
  return undefined;
}

/** What the database tells of the snapshots that were made from it. */
interface KnownSnapshots {
  flushTime: number;
  /** Absent in one that only earlier versions have used. */
  snapshotTimes?: number[];
}

/** Of the snapshot that a window on this device has read last. */
const LAST_KEY = "lastGraphSnapshot";
let readAhead: { key: string; reading: Promise<Stored | undefined> } | undefined;

/** For a window that starts: while it waits for the heavy worker and the database, it reads what it will most likely need. */
export function readSnapshotAhead(): void {
  const key = readLocalStorage(LAST_KEY);
  if (!key) return;
  const reading = readStored(key, async (version) => version === SNAPSHOT_VERSION).catch(() => undefined);
  readAhead = { key, reading };
}

/** Only when it is the very one that the database names. Whatever goes wrong is left to the ordinary reading. */
async function takeReadAhead(graph: TinyGraph, databaseFlushTime: number): Promise<Stored | undefined> {
  const ahead = readAhead;
  readAhead = undefined;
  if (ahead?.key !== keyOf(graph, "")) return undefined;
  const stored = await orAfter(STALLED_MS, ahead.reading);
  return stored && stored.flushTime === databaseFlushTime ? stored : undefined;
}

/** Once for each start, so that the three backups reach back over several. */
export async function rotateBackups(graph: TinyGraph, snapshot: Blob): Promise<void> {
  await waitOneTick();
  await moveTinyGraphBlob(keyOf(graph, "_backup2"), keyOf(graph, "_backup3"));
  await moveTinyGraphBlob(keyOf(graph, "_backup"), keyOf(graph, "_backup2"));
  await storeTinyGraphBlob(keyOf(graph, "_backup"), snapshot, SNAPSHOT_VERSION);
}

interface Stored {
  graph: Graph;
  flushTime: number;
  blob: Blob;
}

/** Nothing when there is none, or none that can be read. */
async function readGeneration(graph: TinyGraph, generation: string): Promise<Stored | undefined> {
  let lastProgress = Date.now();
  const onBlock = () => {
    lastProgress = Date.now();
  };
  const reading = readStored(keyOf(graph, generation), (version) => isAcceptable(graph, version), onBlock).catch(
    (error) => void captureException(error),
  );
  const stalled = new Promise<"stalled">((resolve) => {
    const timer = setInterval(() => {
      if (Date.now() - lastProgress > STALLED_MS) resolve("stalled");
    }, 1000);
    void reading.finally(() => clearInterval(timer));
  });
  const result = await Promise.race([reading, stalled]);
  if (result !== "stalled") return result;
  await restartOnce(graph);
  return undefined;
}

async function readStored(
  key: string,
  accepts: (version: number) => Promise<boolean>,
  onBlock?: () => void,
): Promise<Stored | undefined> {
  const record = await readTinyGraphBlob(key);
  if (!record || !(await accepts(record.version))) return undefined;
  const content = await readSnapshot(new BlobStreamReader(record.blob), onBlock);
  return content && { ...content, blob: record.blob };
}

/** A restart helps a browser whose storage hangs. If it hung at the last start too, the snapshot is left unread. */
async function restartOnce(graph: TinyGraph): Promise<void> {
  const hungBefore = (await getTinyGraphMetadataValue(graph.knowledgeBaseId, "snapshotHung")) === "true";
  await setTinyGraphMetadataValue(graph.knowledgeBaseId, "snapshotHung", String(!hungBefore));
  if (hungBefore) return;
  surroundings().showErrorToast("Can't get graph from database - restarting.");
  surroundings().reloadPage("cantGetGraph", { force: true });
  await new Promise(() => {});
}

/** After a step back to version 26 and forward again, its snapshots lack what version 27 has written since. */
async function isAcceptable(graph: TinyGraph, version: number): Promise<boolean> {
  if (!versionsMatch(version)) return false;
  return version === SNAPSHOT_VERSION || (await readHighestBuiltVersion(graph.knowledgeBaseId)) < SNAPSHOT_VERSION;
}
