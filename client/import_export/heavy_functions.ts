/*
 * Maps names of import tasks to functions that load their code, so that a module is fetched only
 * when one of its tasks is first asked for. The tasks come from three modules: import sessions,
 * file documents and backups.
 */
import type { HeavyFunction } from "#client/storage/worker/needs.ts";

/** What the heavy worker does for imports, by the names under which windows call it. */
export const importHeavyFunctions: Record<string, () => Promise<HeavyFunction>> = {
  openImport: async () => (await sessions()).openImport,
  addToImport: async () => (await sessions()).addToImport,
  closeImport: async () => (await sessions()).closeImport,
  cancelImport: async () => (await sessions()).cancelImport,
  stopImports: async () => (await sessions()).stopImports,
  findNotePlace: async () => (await sessions()).findNotePlace,
  lastChildKeyOf: async () => (await sessions()).lastChildKeyOf,
  makeFileDocuments: async () => (await import("./markdown/file_documents.ts")).makeFileDocuments,
  notesBySource: async () => (await sessions()).notesBySource,
  importKessaroJSONBackupFileInner: async () => (await import("./backup/import_backup.ts")).mergeBackup,
  importKessaroJSONBackupRawInner: async () => (await import("./backup/import_backup.ts")).replaceWithBackup,
  timeBeforeCopy: async () => (await import("./backup/import_backup.ts")).timeBeforeCopy,
  cancelBackupImport: async () => (await import("./backup/import_backup.ts")).cancelBackupImport,
};

/**
 * The entries above may use this before its declaration, because they read it only when called.
 * Repeated imports give the same module instance.
 */
const sessions = () => import("./writing/import_sessions.ts");
