import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";

/** Tells a page before it has read any database that a knowledge base has come to this device. Stored keys have this spelling. */
const keyOf = (owner: KnowledgeBaseId) => `doneInitalSync.${owner}`;

export function hasFirstSyncMarker(owner: KnowledgeBaseId): boolean {
  return readLocalStorage(keyOf(owner)) === "true";
}

export function setFirstSyncMarker(owner: KnowledgeBaseId): void {
  if (!hasFirstSyncMarker(owner)) localStorageIfAny()?.setItem(keyOf(owner), "true");
}

export function removeFirstSyncMarker(owner: KnowledgeBaseId): void {
  localStorageIfAny()?.removeItem(keyOf(owner));
}
