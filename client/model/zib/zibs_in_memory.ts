/*
 * Builds a Zib collection in memory for one knowledge base and puts it in the collection cache
 * under that id. `MakeZibObject` turns each document into an object with the Zib methods.
 */
import { InMemoryCollection, type InMemoryCollectionOptions } from "#client/storage/documents/in_memory_collection.ts";
import { createZibLinker } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { addZibCollectionToCollectionCache, indexedZibFields, ZIB_COLLECTION_NAME } from "./zib_collection.ts";
import { MakeZibObject, type ZibObject } from "./zib_object.ts";

/** The Zibs of a knowledge base that is neither stored nor synced. What it lacks it reads from `fallbackCollection`. */
export function createZibCollectionInMemory(
  knowledgeBaseId: string,
  options: Pick<InMemoryCollectionOptions<ZibObject>, "documents" | "fallbackCollection"> = { documents: [] },
): InMemoryCollection<ZibObject> {
  const collection = new InMemoryCollection<ZibObject>({
    ...options,
    knowledgeBaseId,
    collectionName: ZIB_COLLECTION_NAME,
    indexedFields: indexedZibFields,
    transformFunction: MakeZibObject,
    constructTinyGraphLinker: createZibLinker,
  });
  // Registered before it is returned, so a caller never holds a collection that the cache does not
  // know yet.
  addZibCollectionToCollectionCache(knowledgeBaseId, collection);
  return collection;
}
