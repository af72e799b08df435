/*
 * Keeps the records of deleted knowledge bases as one JSON array in local storage, where they
 * outlast a restart; adding and removing both read the whole list and write it back.
 */
import type { KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const STORAGE_KEY = "deletedKnowledgeBases";

/** Off the list already, but their folders have not moved yet. */
export const deletedKnowledgeBases = {
  list: (): KnowledgeBaseRecord[] => JSON.parse(readLocalStorage(STORAGE_KEY) ?? "[]"),
  add: (record: KnowledgeBaseRecord): void => store([...deletedKnowledgeBases.list(), record]),
  remove: (id: string): void => store(deletedKnowledgeBases.list().filter(({ _id }) => _id !== id)),
};

function store(records: KnowledgeBaseRecord[]): void {
  // Without local storage, nothing is kept.
  localStorageIfAny()?.setItem(STORAGE_KEY, JSON.stringify(records));
}
