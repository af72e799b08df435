import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { unloadInMemoryKnowledgeBase } from "#client/storage/documents/in_memory_knowledge_base.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { ARTICLE_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_id.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { createZibCollectionInMemory } from "../zib/zibs_in_memory.ts";
import { type DeletedZib, fetchMissingDeletedAncestors } from "./deleted_zibs.ts";
import { withoutLostReferences } from "./restoring.ts";

export interface TrashPreview {
  /** Shows the removed Zibs, all open. Whatever is written there stays in memory. */
  portal: ZibObject;
  close(): void;
}

const MOST_SHOWN = 500;
const { PORTAL_EXPANDED_ZIB, PORTAL_TYPE, TYPE } = ZibFieldKeys;

/**
 * Removed Zibs as an outline can draw them: in a knowledge base of their own, with copies of what stood above them. What
 * their texts refer to is read from the real one.
 */
export async function previewDeletedZibs(
  zibs: readonly DeletedZib[],
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<TrashPreview> {
  const live = getZibCollection(knowledgeBaseId);
  const shown = zibs.slice(0, MOST_SHOWN);
  const withAncestors = [...(await fetchMissingDeletedAncestors(knowledgeBaseId, shown)), ...shown];
  // As they would come back.
  const removed = await withoutLostReferences(withAncestors, knowledgeBaseId);
  const removedIds = new Set(removed.map(({ _id }) => _id));
  const parentIds = removed.flatMap(({ parent }) => (parent && !removedIds.has(parent) ? parent : []));
  const parents = await live.findManyAsync([...new Set(parentIds)]);
  const above = new Set((await Promise.all(parents.map((parent) => parent.getAncestorsAsync()))).flat());
  // Numbers belong to one graph.
  const documents = [...above, ...removed].map(({ [X_NUMBER_ID]: _, ...fields }) => structuredClone(fields));

  const owner = `${ARTICLE_KNOWLEDGE_BASE_PREFIX}previewDeletedZibArticle${generateId()}`;
  await createZibCollectionInMemory(owner, { documents, fallbackCollection: live }).waitUntilReactiveStoreLoaded();
  const portal = await createZib(owner, { [TYPE]: ZibType.PORTAL, [PORTAL_TYPE]: PortalType.PORTAL });
  await portal.setZibOrderInPortal(shown.toSorted(byOrderKey));
  await portal.update(Object.fromEntries(removed.map(({ _id }) => [fieldPath(PORTAL_EXPANDED_ZIB, _id, "e"), true])));
  return { portal, close: () => unloadInMemoryKnowledgeBase(owner) };
}

const byOrderKey = (a: DeletedZib, b: DeletedZib) => ((a.f ?? "") < (b.f ?? "") ? -1 : 1);
