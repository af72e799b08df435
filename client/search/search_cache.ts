import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";

/** The index from any window. The heavy worker does what is asked here: see `index_upkeep.ts`. */

const mayRepeat = { mayRepeat: true };
const prepare = registerHeavyFunction<[KnowledgeBaseId], void>("prepareSearchIndex", mayRepeat);
const finish = registerHeavyFunction<[KnowledgeBaseId], void>("finishSearchIndex", mayRepeat);
const raiseRecency = registerHeavyFunction<[KnowledgeBaseId, string], void>("raiseSearchRecency");
const empty = registerHeavyFunction<[KnowledgeBaseId], void>("emptySearchIndex", mayRepeat);
const makeWay = registerHeavyFunction<[KnowledgeBaseId], void>("makeWayForSearches", { atOnce: true });

/** Less than the time for which the heavy worker makes way. */
const ASK_AGAIN_MS = 400;
let askedAt = Number.NEGATIVE_INFINITY;

/**
 * Resolves when the index holds every note. That can take minutes after a large import: lists that follow the keys don't
 * wait for it.
 */
export function prepSearchCache(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  return prepare(knowledgeBaseId);
}

/** Resolves when everything that was written until now can be found. Never call it inside a write. */
export async function waitForSearchToFlush(knowledgeBaseId = currentKnowledgeBaseId()): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("waitForSearchToFlush");
  await finish(knowledgeBaseId);
}

/** Before a large import, which is faster without the index. It stays empty until it is prepared or reloaded. */
export function deleteSearchCacheForKnowledgeBase(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  return empty(knowledgeBaseId);
}

/** Somebody is typing a query, and each search waits for whatever is being written to the index. */
export function askForRightOfWay(knowledgeBaseId: KnowledgeBaseId): void {
  if (performance.now() - askedAt < ASK_AGAIN_MS) return;
  askedAt = performance.now();
  // The search only takes a little longer then.
  makeWay(knowledgeBaseId).catch(() => {});
}

/** Notes that are chosen often come earlier. Never wait for it. */
export async function incrementRecencyFrequency(zibId: string, knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await raiseRecency(knowledgeBaseId, zibId).catch(() => {});
}
