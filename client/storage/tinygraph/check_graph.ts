/*
 * Rebuilds the backward links of a knowledge base from its notes and compares them with the lists
 * the graph gives. Notes are read in chunks, and each chunk adds to one shared map from link type
 * and target to the notes that name it. The comparison has to wait for the last chunk, because a
 * note in any chunk may name any other. Ids without a number and lists that differ both add to the
 * count.
 */
import type { StoredDocument } from "#client/records/document_fields.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { getZibCollection } from "../documents/collection_accessors.ts";
import { CURRENT_KNOWLEDGE_BASE, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { localStore } from "../jobs/needs.ts";
import { waitUntilFinishedAllWriteGuarantees } from "../locks/write_guarantee.ts";
import { forwardLinkTypes, LinkType } from "./graph_codes.ts";
import type { TinyGraph } from "./tiny_graph.ts";
import { getTinygraphForCurrentKB } from "./tiny_graph_cache.ts";
import { getZibOutgoingLinkedIds, zibLinks } from "./zib_document.ts";

const CHUNK = 5000;
/**
 * The values are the lists to compare, each rebuilt from its `forwardLinkTypes`; the keys only
 * name the field in the console.
 */
const checkedLists = {
  CHILDREN_LAZY_CACHE: LinkType.CHILDREN,
  DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE: LinkType.PORTALS_WITH_THIS,
  KEY_REFERENCES_LAZY_CACHE: LinkType.BACK_KEY_REFERENCE,
  VALUE_REFERENCES_LAZY_CACHE: LinkType.BACK_VALUE_REFERENCE,
};

/**
 * For support: compares the graph with what all notes say. Every difference is written to the console. Answers how many there
 * are.
 */
export async function checkTinyGraph(knowledgeBaseId: KnowledgeBaseId = CURRENT_KNOWLEDGE_BASE): Promise<number> {
  const graph = getTinygraphForCurrentKB(knowledgeBaseId);
  const collection = getZibCollection(graph.knowledgeBaseId) as ClientCollection;
  // Loading, pending writes and the flush come before the keys are read, since only ids found in
  // the store are checked.
  await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  await waitUntilFinishedAllWriteGuarantees("checkTinyGraph");
  await localStore().flushToDatabaseStore("checkTinyGraph", [graph.knowledgeBaseId]);
  const ids = await collection.DatabaseStore!.primaryKeys();
  const sources = new Map<string, number[]>();
  let errors = 0;
  for (let start = 0; start < ids.length; start += CHUNK) {
    const chunk = ids.slice(start, start + CHUNK);
    errors += await collectSources(graph, await readDocuments(collection, chunk), sources);
    await waitOneTick();
  }
  errors += compareLists(graph, sources);
  console.log("Graph errors:", errors);
  return errors;
}

/** As they are now: the store is a little behind. */
async function readDocuments(collection: ClientCollection, ids: string[]): Promise<StoredDocument[]> {
  // A note that went away after the keys were read comes back undefined and is dropped.
  const stored = (await collection.DatabaseStore!.bulkGet(ids)).filter((document) => document !== undefined);
  return stored.map((document) => collection.findOneRaw(document._id) ?? document);
}

/** Notes who names whom, by the list in which it must show. Answers how many ids the graph cannot tell. */
async function collectSources(
  graph: TinyGraph,
  documents: StoredDocument[],
  sources: Map<string, number[]>,
): Promise<number> {
  const ids = [...new Set(documents.flatMap((document) => [document._id, ...getZibOutgoingLinkedIds(document)]))];
  const found = await graph.zibIdToNumberIdMapper.getPossiblyMissingNumberIds(ids, false);
  const numberIds = new Map(ids.map((id, index) => [id, found[index]]));
  for (const document of documents) {
    const source = numberIds.get(document._id);
    // A note without a number cannot stand as a source; it is still counted among the unknown ids
    // below.
    if (source === undefined) continue;
    for (const { type, targets } of zibLinks(document)) {
      for (const target of new Set(targets)) {
        // A target without a number ends up under a key with "undefined", which `compareLists`
        // does not look up.
        const key = `${type}.${numberIds.get(target)}`;
        const known = sources.get(key);
        if (known) known.push(source);
        else sources.set(key, [source]);
      }
    }
  }
  const unknown = ids.filter((id) => numberIds.get(id) === undefined);
  for (const id of unknown) console.error("The graph has no number for", id);
  return unknown.length;
}

function compareLists(graph: TinyGraph, sources: Map<string, number[]>): number {
  const { zibs } = graph.graph;
  let errors = 0;
  for (let zib = 1; zib <= zibs.last; zib++) {
    if (!zibs.isPresent(zib)) continue;
    for (const [field, type] of Object.entries(checkedLists)) {
      // A note can reach the same Zib by several forward types, so the set keeps it once. Order
      // does not matter: sources 7 and 3 match a graph list of 3 and 7, but a number that the
      // graph lists twice shows as a difference.
      const expected = forwardLinkTypes[type]!.flatMap((forward) => sources.get(`${forward}.${zib}`) ?? []);
      const isExpected = inOrder(new Set(expected)).join() === inOrder(graph.graph.linkedZibs(zib, type)).join();
      if (isExpected) continue;
      errors++;
      const id = graph.zibIdToNumberIdMapper.getStringIdFromCache(zib);
      console.error("Misaligned fields", { id, zib, field, expected, actual: graph.graph.linkedZibs(zib, type) });
    }
  }
  return errors;
}

/**
 * Sorts a copy, so the lists passed in keep their order. Without the comparison, 10 would come
 * before 9.
 */
function inOrder(numbers: Iterable<number>): number[] {
  return [...numbers].sort((one, other) => one - other);
}
