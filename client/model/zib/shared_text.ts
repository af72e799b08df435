import { richTextToString, type ToStringOptions } from "#client/model/rich_text/plain_text.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getZibCollection } from "./zib_lookup.ts";
import type { ZibObject } from "./zib_object.ts";

/*
 * Notes as assistants, models and servers get them. What the user has made private does not exist for them, neither by itself nor
 * within another note: whatever leaves the computer is read here.
 */

export const isShared = (zib: ZibObject): boolean => !zib.getHasAncestorWithPrivatePowerup();

export async function findSharedNote(
  zibId: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> {
  const zib = zibId ? await getZibCollection(knowledgeBaseId).findOneAsync(zibId) : undefined;
  await zib?.getTinyGraphAsync();
  return zib && isShared(zib) ? zib : undefined;
}

/** As `hidesZib` of what writes texts: one that names a private note must not give its name away. */
export const hidesPrivate = (knowledgeBaseId: string) => (zibId: string) => {
  const named = getZibCollection(knowledgeBaseId).findOne(zibId);
  return named !== undefined && !isShared(named);
};

/** Of a document that its owner gives to others, private or not: other private notes stay unnamed. */
export const textToPublish = (
  { owner }: ZibObject,
  text: RichText | null | undefined,
  options?: ToStringOptions,
): string =>
  richTextToString(text, { knowledgeBaseId: owner, excludeImages: true, hidesZib: hidesPrivate(owner), ...options });

export const nameToPublish = (zib: ZibObject): string => textToPublish(zib, zib.key);

/** A text of this note. Nothing of a private one. */
export const sharedText = (zib: ZibObject, text: RichText | null | undefined, options?: ToStringOptions): string =>
  isShared(zib) ? textToPublish(zib, text, options) : "";

/** What a note or a line is called. */
export const sharedName = (zib: ZibObject): string => sharedText(zib, zib.key);

/** The same, with the back of a card, in the way in which models write cards. */
export const sharedLine = (zib: ZibObject): string =>
  sharedName(zib) + (zib.value?.length ? ` >> ${sharedText(zib, zib.value)}` : "");
