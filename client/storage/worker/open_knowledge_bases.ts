/*
 * Lists the knowledge bases that the database cache holds at the moment of the call; deletion and
 * loading are asked live.
 */
import { getDatabaseCache } from "../documents/database_cache.ts";
import type { OpenKnowledgeBase } from "../jobs/needs.ts";

export function openKnowledgeBases(): OpenKnowledgeBase[] {
  return [...getDatabaseCache().knowledgeBaseIdToDatabaseMap.values()].map((database) => ({
    owner: database.owner,
    isDeleted: () => database.deleted,
    waitUntilLoaded: () => database.initializedDatabaseStoreFlag.waitUntilTrue(),
  }));
}
