import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { getZibCollection as getCollection } from "#client/storage/documents/collection_accessors.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import type { Linker } from "#client/storage/documents/linker.ts";
import type { ZibNumberIdMapper } from "#client/storage/tinygraph/numbers/number_id_mapper.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { ZibObject } from "./zib_object.ts";

export interface ZibCollection extends DocumentCollection<ZibObject> {
  readonly hasDatabaseStore: boolean;
  readonly tinyGraphLinker?: Linker;
  getTinyGraphLinker(): Promise<Linker | undefined>;
}

/** The Zibs of a knowledge base. */
export const getZibCollection = (knowledgeBaseId: string) => getCollection(knowledgeBaseId) as ZibCollection;

/** All Zibs with the value in one of `indexedZibFields`, stored or only in memory yet. Derived fields want a flush first. */
export async function findZibsByField(knowledgeBaseId: string, field: string, value: string): Promise<ZibObject[]> {
  const collection = getZibCollection(knowledgeBaseId) as unknown as ClientCollection<ZibObject>;
  const store = collection.hasDatabaseStore ? await collection.getDatabaseStore() : undefined;
  if (store) await collection.ensureDocsExistFromQuery(await store.wherePropertyEquals(field, value), field);
  return findZibsByFieldInMemory(knowledgeBaseId, field, value);
}

/** Wakes the reader when another Zib gets the value, or one loses it. */
export function findZibsByFieldInMemory(knowledgeBaseId: string, field: string, value: string): ZibObject[] {
  return getZibCollection(knowledgeBaseId)
    .find({ [field]: value }, { useIndex: field })
    .fetch();
}

/** The graph index of a knowledge base whose Zibs are in use already. */
export function getTinyGraph(knowledgeBaseId: string): TinyGraph {
  const linker = getZibCollection(knowledgeBaseId).tinyGraphLinker;
  if (!linker) throw new Error(`TinyGraph not loaded yet ${knowledgeBaseId}`);
  return (linker as ZibNumberIdMapper).tinyGraph;
}

export async function getTinyGraphAsync(knowledgeBaseId: string): Promise<TinyGraph> {
  await getZibCollection(knowledgeBaseId).getTinyGraphLinker();
  const graph = getTinyGraph(knowledgeBaseId);
  await graph.waitUntilLoaded();
  return graph;
}

/**
 * Wakes the running computation when one of the fields changes. The name of an entry of a map field works too, and then
 * only that entry counts.
 */
export function dependOnFields(zib: ZibObject, ...fields: string[]): void {
  if (!Tracker.active) return;
  getZibCollection(zib.owner).findOne(zib._id, { fields: Object.fromEntries(fields.map((field) => [field, 1])) });
}

/** Asks the graph index about the Zib. `unknown` answers for a Zib that the index has not met yet. */
export function askGraph<T>(zib: ZibObject, unknown: T, ask: (graph: TinyGraph, numberId: number) => T): T {
  const numberId = zib[X_NUMBER_ID];
  return numberId ? ask(zib.getTinyGraph(), numberId) : unknown;
}

/** For methods that make no sense without one. */
export function numberIdOrWarn(zib: ZibObject, method: string): number | undefined {
  const numberId = zib[X_NUMBER_ID];
  if (!numberId) console.warn(`${method}: Sync number id not found `);
  return numberId ?? undefined;
}
