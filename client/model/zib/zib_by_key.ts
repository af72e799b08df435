import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { duplicateKeyStringFor } from "./derived_fields.ts";
import { createChildZib, createZib, idForOnly } from "./new_zib.ts";
import { oldestFirst } from "./oldest_first.ts";
import { findZibsByField, getZibCollection } from "./zib_lookup.ts";
import type { ZibObject } from "./zib_object.ts";

/** The Zib with this key under the parent, or at the top level without one. */
export async function findZibWithKey(
  key: RichText,
  parentId: string | undefined,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> {
  if (parentId) {
    const children = (await (await getZibCollection(knowledgeBaseId).findOneAsync(parentId))?.childrenZibAsync()) ?? [];
    return children.find((child) => RichTextStore.equals(child.key, key));
  }
  return (await findTopLevelZibsWithKey(key, knowledgeBaseId))[0];
}

/**
 * The oldest first. Notes that stand for what the program knows, such as a "Website", are left out: people mean something of their own by
 * these names.
 */
export async function findTopLevelZibsWithKey(key: RichText, knowledgeBaseId: string): Promise<ZibObject[]> {
  await flushAllBackgroundJobs("findZibsWithKey");
  const text = duplicateKeyStringFor(key, undefined);
  const found = text ? await findZibsByField(knowledgeBaseId, ZibFieldKeys.DUPLICATE_KEY_STRING, text) : [];
  return oldestFirst(found.filter((zib) => !zib.isBuiltInPowerup()));
}

/** The oldest first. There is more than one only until somebody merges them. */
export async function findZibsBySingletonKey(knowledgeBaseId: string, key: string): Promise<ZibObject[]> {
  await flushAllBackgroundJobs("findZibsBySingletonKey");
  return oldestFirst(await findZibsByField(knowledgeBaseId, ZibFieldKeys.SINGLETON_KEY, key));
}

/**
 * The concepts of this name, wherever they stand, the oldest first. Capital letters don't matter. Private ones are left out: what they say
 * would show in other notes, and what is said of them there would become private.
 */
export async function findConceptsWithMatchingKey(knowledgeBaseId: string, name: string): Promise<ZibObject[]> {
  await flushAllBackgroundJobs("findConceptsWithMatchingKey");
  const useIndex = ZibFieldKeys.NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING;
  const found = await findZibsByField(knowledgeBaseId, useIndex, name.trim().toLowerCase());
  await found[0]?.getTinyGraphAsync();
  return oldestFirst(found.filter((zib) => !zib.getHasAncestorWithPrivatePowerup()));
}

/** Two callers at once get the same new Zib; those in two windows do if it is `onlyOne`. */
export function asyncGetOrCreateZibWithKey(
  key: RichText,
  parentId: string | undefined,
  knowledgeBaseId = currentKnowledgeBaseId(),
  { onlyOne = false } = {},
): Promise<ZibObject> {
  const lock = `zibWithKey:${knowledgeBaseId}:${duplicateKeyStringFor(key, parentId)}`;
  return withLock(lock, async () => {
    const existing = await findZibWithKey(key, parentId, knowledgeBaseId);
    if (existing) return existing;
    const parent = parentId ? await getZibCollection(knowledgeBaseId).findOneAsync(parentId) : undefined;
    const id = onlyOne ? await idForOnly(knowledgeBaseId, duplicateKeyStringFor(key, parentId) ?? "") : {};
    const fields = { ...id, [ZibFieldKeys.KEY]: key };
    return parent ? createChildZib(parent, fields) : createZib(knowledgeBaseId, fields);
  });
}
