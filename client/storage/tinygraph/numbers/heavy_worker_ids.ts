import type { ClientCollection } from "../../documents/client_collection.ts";
import { getZibCollection } from "../../documents/collection_accessors.ts";
import type { KnowledgeBaseId } from "../../ids/knowledge_base_id.ts";
import { registerHeavyFunction } from "../../worker/heavy_functions.ts";
import type { IdSource } from "../needs.ts";
import type { ZibNumberIdMapper } from "./number_id_mapper.ts";

const getNextNumberIdBatchInWorker = registerHeavyFunction<[KnowledgeBaseId, string], number[]>(
  "getNextNumberIdBatchInWorker",
  { mayRepeat: true, atOnce: true },
);
const allocateMissingNumberId = registerHeavyFunction<[KnowledgeBaseId, string, string], number>(
  "allocateMissingNumberId",
  { mayRepeat: true, atOnce: true },
);

/** For windows: the heavy worker gives out the numbers of all of them. */
export const heavyWorkerIds: IdSource = { nextBatch: getNextNumberIdBatchInWorker, missingId: allocateMissingNumberId };

/** What the heavy worker runs for these calls. It answers once its own graph has loaded. */
export const numberIdFunctions = {
  getNextNumberIdBatchInWorker: async (owner: KnowledgeBaseId, collection: string) =>
    (await loadedGraph(owner)).nextBatch(owner, collection),
  allocateMissingNumberId: async (owner: KnowledgeBaseId, collection: string, id: string) =>
    (await loadedGraph(owner)).missingId(owner, collection, id),
};

/** In the heavy worker. */
export async function loadedGraph(owner: KnowledgeBaseId) {
  const linker = await (getZibCollection(owner) as ClientCollection).getTinyGraphLinker();
  const { tinyGraph } = linker as ZibNumberIdMapper;
  await tinyGraph.waitUntilLoaded();
  return tinyGraph;
}
