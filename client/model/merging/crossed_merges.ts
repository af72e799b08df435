import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { ChangeSet, TakenChanges } from "#client/storage/documents/made_changes.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getZibOutgoingLinkedIds } from "#client/storage/tinygraph/zib_document.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { fieldPath } from "../zib/field_path.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { mergedIdsIn } from "./merge_history.ts";

const { KEY, TYPE_PARENT_DICT, VALUE } = ZibFieldKeys;
const { KEY_REFERENCE, TAG, VALUE_REFERENCE, VALUE_TEXT_LINK } = LinkType;

/**
 * One window merges a Zib while another one refers to it or tags with it. The first has moved all references and tags that it
 * knew of. Those that it has not seen follow here, where the edits of all windows meet.
 */
export async function settleCrossedMerges(
  collection: ClientCollection<ZibObject>,
  graph: TinyGraph,
  taken: TakenChanges,
): Promise<{ _id: string; set: ChangeSet }[]> {
  const lostIdsByNaming = new Map<string, Set<string>>();
  const note = (namingId: string, lostId: string) => {
    if (!collection.isStagedForDeletion(lostId) || collection.isStagedForDeletion(namingId)) return;
    const lostIds = lostIdsByNaming.get(namingId);
    if (lostIds) lostIds.add(lostId);
    else lostIdsByNaming.set(namingId, new Set([lostId]));
  };
  for (const { _id } of [...taken.changed, ...taken.whole]) {
    const document = collection.findOneRaw(_id);
    for (const id of document ? getZibOutgoingLinkedIds(document) : []) note(_id, id);
  }
  for (const { survivorId, mergedId } of mergesIn(taken)) {
    if (!collection.findOneRaw(survivorId)) lastSurvivorIds.set(mergedId, survivorId);
    for (const namingId of await namesOf(graph, mergedId)) note(namingId, mergedId);
  }
  const edits = [...lostIdsByNaming].map(async ([_id, lostIds]) => {
    const document = await collection.findOneRawAsync(_id);
    const set: ChangeSet = {};
    for (const lostId of document ? lostIds : []) {
      const survivorId = await findSurvivor(collection, graph, lostId);
      if (!survivorId) continue;
      for (const field of [KEY, VALUE]) {
        const text = set[field] ?? document![field];
        if (!RichTextStore.getZibIdsFromRichText(text).includes(lostId)) continue;
        set[field] = RichTextStore.replaceZibWithOtherZib(text, lostId, undefined, survivorId);
      }
      if (!document![TYPE_PARENT_DICT]?.[lostId]?.t) continue;
      set[fieldPath(TYPE_PARENT_DICT, lostId, "t")] = false;
      if (survivorId !== _id) set[fieldPath(TYPE_PARENT_DICT, survivorId, "t")] = true;
    }
    return { _id, set };
  });
  return (await Promise.all(edits)).filter(({ set }) => Object.keys(set).length > 0);
}

/** Also those that are known of survivors which are removed now. */
function mergesIn({ changed, removed, before }: TakenChanges): { survivorId: string; mergedId: string }[] {
  const histories = [
    ...changed.map(({ _id, set }) => ({ _id, history: set })),
    ...removed.flatMap((document) =>
      [document, before.get(document._id) ?? {}].map((history) => ({ _id: document._id, history })),
    ),
  ];
  return histories.flatMap(({ _id, history }) =>
    mergedIdsIn(history).map((mergedId) => ({ survivorId: _id, mergedId })),
  );
}

async function namesOf({ graph, zibIdToNumberIdMapper }: TinyGraph, mergedId: string): Promise<string[]> {
  const merged = await zibIdToNumberIdMapper.getPossiblyMissingNumberIdAsync__DANGEROUS__(mergedId);
  if (merged === undefined) return [];
  const naming = new Set<number>();
  graph.links.forEachIn(merged, (from, type) => {
    if (type === TAG || type === KEY_REFERENCE || type === VALUE_REFERENCE || type === VALUE_TEXT_LINK)
      naming.add(from);
  });
  const ids = await Promise.all(
    [...naming].map((number) => zibIdToNumberIdMapper.getPresentStringIdAsync(number, "settleCrossedMerges")),
  );
  return ids.filter((id) => id !== undefined);
}

/** Where each went whose survivor is gone too. The graph only knows what those have taken in that are still there. */
const lastSurvivorIds = new Map<string, string>();

/** It may have been merged itself since. One that was removed still counts: it may come back from the trash. */
export async function findSurvivor(
  collection: ClientCollection<ZibObject>,
  graph: TinyGraph,
  lostId: string,
): Promise<string | undefined> {
  const met = new Set<string>();
  let id = lostId;
  while (collection.isStagedForDeletion(id) && !met.has(id)) {
    met.add(id);
    id = (await graph.findZibThisWasMergedInto(id)) ?? lastSurvivorIds.get(id) ?? id;
  }
  return id === lostId ? undefined : id;
}
