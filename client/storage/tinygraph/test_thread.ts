import type { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openStorage } from "../documents/test_storage.ts";
import type { TestCard, TestZib } from "./test_graph.ts";

type Role = Parameters<typeof openStorage>[1];

/**
 * For tests: Zibs, cards and graph of a stored knowledge base as one thread has them after its start. A window needs to
 * know its heavy worker.
 */
export async function startThread(server: TestServer, role?: Role, heavyWorker?: TestThread) {
  const storage = await openStorage(server, role);
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("../worker/needs.ts");
  const { setCardCollectionGetter, setZibCollectionGetter } = await import("../documents/collection_accessors.ts");
  const cache = await import("./tiny_graph_cache.ts");
  const { flushTinyGraph } = await import("./snapshots/graph_flush.ts");
  const { runWindowReceiver } = await import("../locks/window_receivers.ts");
  const { numberIdFunctions } = await import("./numbers/heavy_worker_ids.ts");
  const { copyTinyGraph } = await import("./snapshots/worker_graph.ts");
  const heavyFunctions: HeavyFunctions = { ...numberIdFunctions, copyTinyGraph };
  const { describeTestCard, readTestCards, zibDocument } = await import("./test_graph.ts");
  if (heavyWorker) {
    const call = (name: string) => [name, async () => heavyWorker.heavyFunctions[name]!] as const;
    provide(heavyFunctionModules, Object.fromEntries(Object.keys(heavyFunctions).map(call)));
  }
  readTestCards();
  const zibs = storage.notes("quanta", { constructTinyGraphLinker: cache.createZibLinker });
  setZibCollectionGetter(() => zibs);
  const cards = storage.notes("cards", { constructTinyGraphLinker: cache.createCardLinker });
  setCardCollectionGetter(() => cards);
  await cache.waitUntilAllTinyGraphLoaded();
  const graph = cache.getTinygraphForCurrentKB("userA");
  return {
    ...storage,
    zibs,
    cards,
    graph,
    heavyFunctions,
    runWindowReceiver,
    flushGraph: () => flushTinyGraph(graph),
    insertZib: (id: string, zib: TestZib) => zibs.insert(zibDocument(id, zib)),
    insertCard: (id: string, card: TestCard) => cards.insert({ _id: id, ...describeTestCard(card) }),
    /** As if the process had died: nothing that waits is stored any more. */
    kill() {
      cache.removeTinyGraphForKBFromCache("userA");
      storage.getDatabaseCache().knowledgeBaseIdToDatabaseMap.clear();
    },
    numberOf: async (id: string) => (await graph.zibIdToNumberIdMapper.getPresentNumberIdAsync(id)) ?? 0,
  };
}

type HeavyFunctions = Record<string, (...args: any[]) => unknown>;

export interface TestThread {
  heavyFunctions: HeavyFunctions;
}
