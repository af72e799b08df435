import { prepSearchCache, waitForSearchToFlush } from "#client/search/search_cache.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { whenEditsUntilNowAreWritten } from "../outline/notes/write_queue.ts";

/** Resolves when searches know what was written until now. For a list of found notes that is opening. */
export async function whenRecentWritingCanBeFound(knowledgeBaseId = currentKnowledgeBaseId()): Promise<void> {
  // The heavy worker may be a new one that has not opened the index yet.
  await Promise.all([
    prepSearchCache(knowledgeBaseId),
    whenEditsUntilNowAreWritten().then(() => waitForSearchToFlush(knowledgeBaseId)),
  ]);
}
