/*
 * Sets up search over a test model within one process: it opens the model, provides the two
 * services declared in the `needs.ts` modules, and hands back the functions of model, cache and
 * search as one object.
 */
import { openModel } from "#client/model/test_model.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";

/** For tests: notes that can be searched, as one thread has them. */
export async function openSearch(server: TestServer) {
  const model = await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  const { localStore } = await import("#client/storage/jobs/needs.ts");
  const upkeep = await import("./index_upkeep.ts");
  const cache = await import("./search_cache.ts");
  const search = await import("./search.ts");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  provide(localStore, { openKnowledgeBases: () => [], flushToDatabaseStore: () => model.flush() });
  // Each export of `index_upkeep.ts` is wrapped in an async loader that resolves to the function
  // itself, so whoever asks for one awaits the loader first and then calls the result.
  provide(
    heavyFunctionModules,
    Object.fromEntries(
      Object.entries(upkeep).map(([name, run]) => [name, async () => run as (...args: any[]) => unknown]),
    ),
  );
  const knowledgeBaseId = "userA";
  return {
    ...model,
    ...cache,
    ...search,
    createChildZib,
    knowledgeBaseId,
    /** What a search shows, once everything that was written has reached the index. */
    async find(query: Parameters<typeof search.searchRows>[0], options: Parameters<typeof search.searchRows>[1] = {}) {
      await cache.waitForSearchToFlush(knowledgeBaseId);
      // The options are spread last, so a test can replace the knowledge base.
      const hits = await search.searchRows(query, { knowledgeBaseId, ...options });
      return hits.map((hit) => (hit.type === "zib" ? hit.text : `(${hit.type})`));
    },
  };
}
