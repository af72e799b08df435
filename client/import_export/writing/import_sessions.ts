import { mergedIdsIn } from "#client/model/merging/merge_history.ts";
import { fieldPath } from "#client/model/zib/field_path.ts";
import { findTopLevelZibsWithKey, findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { workerLife } from "#client/storage/jobs/needs.ts";
import type { SqliteCollectionStore } from "#client/storage/local_store/sqlite_collection_store.ts";
import { type ImportBatch, type ImportResult, type ImportWriter, runImport } from "./import_writer.ts";
import { endImportingState } from "./importing_state.ts";

/** The heavy worker's side of imports that a window reads: it hands over batch after batch of finished documents. */
interface ImportSession {
  writer: ImportWriter;
  result: Promise<ImportResult>;
  end(): void;
  fail(reason: Error): void;
  isCancelled: boolean;
}

const sessions = new Map<string, ImportSession>();

/** Resolves when the first batch may come. `id` also names the lock that the window holds as long as it goes on. */
export function openImport(id: string, knowledgeBaseId: string, isLarge: boolean): Promise<void> {
  return new Promise((opened, failed) => {
    const result = runImport(knowledgeBaseId, { isLarge }, async (writer) => {
      await new Promise<void>((end, fail) => {
        sessions.set(id, { writer, result, end, fail, isCancelled: false });
        // Its window has closed, or loads anew: nobody has to wait until all steps of the import have noticed.
        void navigator.locks.request(id, () => sessions.get(id)?.isCancelled === false && stopImports());
        opened();
      });
      return writer.result;
    });
    result.catch(failed).finally(() => {
      // Its window may be gone, or load anew before it hears of the end.
      endImportingState();
      sessions.delete(id);
    });
  });
}

export async function addToImport(id: string, batch: ImportBatch): Promise<ImportResult> {
  const session = findSession(id);
  try {
    await session.writer.add(batch);
  } catch (error) {
    session.fail(error as Error);
    throw error;
  }
  return session.writer.result;
}

/** Resolves when all of it is stored. */
export function closeImport(id: string): Promise<ImportResult> {
  const session = findSession(id);
  session.end();
  return session.result;
}

/** Takes back all that was written. This worker ends with it. */
export async function cancelImport(id: string): Promise<void> {
  const session = sessions.get(id);
  if (!session) return;
  session.isCancelled = true;
  session.fail(new Error("The import was cancelled"));
}

/**
 * Whatever imports wait for: with this worker their transactions end, and what people wrote meanwhile goes to the next one. Their
 * windows hear of it by `importing`.
 */
export function stopImports(): void {
  endImportingState();
  workerLife().restartHeavyWorker("Imports were stopped", { restartSource: "import" });
}

/**
 * The ids of notes that earlier imports have made, by what those have noted as their source. One that was merged since is the
 * note it went into.
 */
export async function notesBySource(knowledgeBaseId: string, prefix: string): Promise<[source: string, id: string][]> {
  await flushAllBackgroundJobs("notesBySource");
  await getDatabaseCache().flushToDatabaseStore("notesBySource", [knowledgeBaseId]);
  const collection = getZibCollection(knowledgeBaseId) as unknown as ClientCollection;
  const store = (await collection.getDatabaseStore()) as unknown as SqliteCollectionStore;
  const survivors = new Map<string, string>();
  for (const [history, id] of await store.idsByText(ZibFieldKeys.MERGE_HISTORY))
    for (const merged of mergedIdsIn({ [ZibFieldKeys.MERGE_HISTORY]: JSON.parse(history) })) survivors.set(merged, id);
  const removed = collection.DatabaseDeletedStore as unknown as SqliteCollectionStore;
  const merged = survivors.size > 0 ? await removed.idsByText(ZibFieldKeys.SRC_ZIB_ID) : [];
  const pairs = merged.flatMap(([source, id]): [string, string][] =>
    survivors.has(id) ? [[source, survivors.get(id)!]] : [],
  );
  // One that has come back counts more.
  const present = await store.idsByText(ZibFieldKeys.SRC_ZIB_ID);
  return [...pairs, ...present].filter(([source]) => source.startsWith(prefix));
}

export interface NotePlace {
  id: string;
  /** Behind which further children come. */
  lastChildKey?: string;
}

interface WantedDocument {
  schedulerId?: string;
  tagId?: string;
  /** Notes whose source begins so are something else of the same name. */
  otherSources: string;
}

/**
 * Finds a note by its name under a parent, or at the top level. While an import runs, only this worker can read the database.
 * As a `document` it becomes one, with the scheduler and the tag if there are any.
 */
export async function findNotePlace(
  knowledgeBaseId: string,
  name: string,
  parentId: string | undefined,
  document?: WantedDocument,
): Promise<NotePlace | undefined> {
  const zib =
    document && !parentId
      ? await findTopLevelDocument(knowledgeBaseId, name, document.otherSources)
      : await findZibWithKey([name], parentId, knowledgeBaseId);
  if (!zib) return undefined;
  if (document && !zib.isTaggedAsDocument()) await zib.setIsDocument(true);
  if (document?.schedulerId) await zib.update({ [ZibFieldKeys.SPACED_REPETITION_SCHEDULER]: document.schedulerId });
  if (document?.tagId && !zib.typeParentsInclude(document.tagId))
    await zib.update({ [fieldPath(ZibFieldKeys.TYPE_PARENT_DICT, document.tagId, "t")]: true });
  return { id: zib._id, lastChildKey: await lastChildKeyOf(knowledgeBaseId, zib._id) };
}

/** Else another note that can become one. */
async function findTopLevelDocument(
  knowledgeBaseId: string,
  name: string,
  otherSources: string,
): Promise<ZibObject | undefined> {
  const named = await findTopLevelZibsWithKey([name], knowledgeBaseId);
  const zibs = named.filter((zib) => !zib[ZibFieldKeys.SRC_ZIB_ID]?.startsWith(otherSources));
  return zibs.find((zib) => zib.isTaggedAsDocument()) ?? zibs[0];
}

export async function lastChildKeyOf(knowledgeBaseId: string, zibId: string): Promise<string | undefined> {
  const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
  return (await zib?.getChildrenWithFractionalIndicesAsync())?.at(-1)?.f;
}

function findSession(id: string): ImportSession {
  const session = sessions.get(id);
  if (!session) throw new Error("There is no such import");
  return session;
}
