import type { HeavyFunction } from "#client/storage/worker/needs.ts";

/** What the heavy worker does for imports, by the names under which windows call it. */
export const importHeavyFunctions: Record<string, () => Promise<HeavyFunction>> = {
  openImport: async () => (await sessions()).openImport,
  addToImport: async () => (await sessions()).addToImport,
  closeImport: async () => (await sessions()).closeImport,
  cancelImport: async () => (await sessions()).cancelImport,
  findNotePlace: async () => (await sessions()).findNotePlace,
  lastChildKeyOf: async () => (await sessions()).lastChildKeyOf,
  notesBySource: async () => (await sessions()).notesBySource,
};

const sessions = () => import("./writing/import_sessions.ts");
