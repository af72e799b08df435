import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { WorkerGoneError } from "#client/storage/worker/link/shared_worker_client_linker.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import type { FileDocument, MadeDocument } from "../markdown/file_documents.ts";
import type { NotePlace } from "./import_sessions.ts";
import type { ImportBatch, ImportResult } from "./import_writer.ts";
import { endImportingState, importRunsHere, startImportingState } from "./importing_state.ts";

// While an import runs, nothing that windows write counts as stored: these calls must not wait for it.
const duringImport = { atOnce: true };
const openImport = registerHeavyFunction<[string, string, boolean], void>("openImport");
const addToImport = registerHeavyFunction<[string, ImportBatch], ImportResult>("addToImport", duringImport);
const closeImport = registerHeavyFunction<[string], ImportResult>("closeImport", duringImport);
const cancelImport = registerHeavyFunction<[string], void>("cancelImport", duringImport);
const stopImportsInWorker = registerHeavyFunction<[], void>("stopImports", duringImport);

/** Takes back the imports of all windows, for one whose changes wait for them. They are stored then. */
export async function stopImports(): Promise<void> {
  // It may end before it has answered.
  await stopImportsInWorker().catch(() => {});
}

/** Somebody has stopped it in another place than its own dialog. */
export class ImportStoppedError extends Error {
  override name = "ImportStoppedError";
}

/** For reading what is there while an import runs: windows cannot ask the database then. */
export const placesDuringImport = {
  findNotePlace: registerHeavyFunction<
    Parameters<typeof import("./import_sessions.ts").findNotePlace>,
    NotePlace | undefined
  >("findNotePlace", duringImport),
  makeFileDocuments: registerHeavyFunction<[string, readonly FileDocument[]], MadeDocument[]>(
    "makeFileDocuments",
    duringImport,
  ),
  lastChildKeyOf: registerHeavyFunction<[string, string], string | undefined>("lastChildKeyOf", duringImport),
};
export type PlacesDuringImport = typeof placesDuringImport;

/** The ids of notes that earlier imports have made, by their sources, which begin with `prefix`. */
export const notesBySource = registerHeavyFunction<[string, string], [source: string, id: string][]>("notesBySource", {
  mayRepeat: true,
});

const LARGE_IMPORT_WARNING =
  "Importing a large number of bullets. This might take some time, and the app will need to restart when done.";

export interface ImportDocumentsOptions {
  knowledgeBaseId: string;
  /** All windows load anew at the end. */
  isLarge?: boolean;
  signal?: AbortSignal;
  /** Other windows show nothing of it. */
  hidePopup?: boolean;
  /** Called when a batch is written. */
  onProgress?(written: ImportResult): void;
}

/**
 * The one way into the database for imports that a window reads. All batches are stored in one transaction: when reading
 * fails, when the user gives up or when the application is killed, nothing of them is left.
 */
export async function importDocuments(
  batches: AsyncIterable<ImportBatch>,
  { knowledgeBaseId, isLarge = false, signal, hidePopup, onProgress }: ImportDocumentsOptions,
): Promise<ImportResult> {
  const id = `import.${generateId()}`;
  await waitUntilChangesAreStored("import");
  return navigator.locks.request(id, async () => {
    importRunsHere.set(true);
    startImportingState(hidePopup);
    if (isLarge) TabSyncedSession.importing.importWarning.set(translate(LARGE_IMPORT_WARNING));
    try {
      await openImport(id, knowledgeBaseId, isLarge);
      const end = whenEnded(signal);
      const reading = batches[Symbol.asyncIterator]();
      // The next batch is read while one is written.
      let writing: Promise<void> | undefined;
      const write = async (batch: ImportBatch) => {
        const written = await addToImport(id, batch);
        onProgress?.(written);
      };
      try {
        for (;;) {
          // What is read may never come: then this must still end, since its transaction holds up all other writes.
          const { done, value } = await Promise.race([reading.next(), end.comes]);
          await writing;
          signal?.throwIfAborted();
          if (done) break;
          writing = write(value);
          // It is waited for in the next round.
          writing.catch(() => {});
        }
      } catch (error) {
        const failure = await writing?.then(
          () => undefined,
          (reason) => reason,
        );
        // Why the import has failed is known by now, and told below.
        void reading.return?.(undefined).catch(() => {});
        await cancelImport(id).catch(() => {});
        throw failure instanceof WorkerGoneError ? error : (failure ?? error);
      } finally {
        end.forget();
      }
      return await closeImport(id);
    } finally {
      endImportingState();
      importRunsHere.set(false);
    }
  });
}

/** Fails when the import is cancelled, or ends without its window. */
function whenEnded(signal?: AbortSignal): { comes: Promise<never>; forget(): void } {
  const stop = new AbortController();
  const watch = Tracker.autorun(() => {
    if (!TabSyncedSession.importing.importing.get()) stop.abort(new ImportStoppedError("The import was stopped"));
  }, "importDocuments");
  const either = AbortSignal.any([stop.signal, ...(signal ? [signal] : [])]);
  const comes = new Promise<never>((_, reject) => either.addEventListener("abort", () => reject(either.reason)));
  // It may come when nobody waits for a batch.
  comes.catch(() => {});
  return { comes, forget: () => watch.stop() };
}
