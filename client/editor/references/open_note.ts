/*
 * Takes a press on a reference to the note behind it, and tells in which knowledge base a
 * referenced note stands. Opening waits for the note to be fetched, whereas the other two lookups
 * answer at once from what the collections hold, without subscribing their caller to changes.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { passages } from "./needs.ts";

interface PlaceToOpen {
  openInNewTab: boolean;
  openInNewPane: boolean;
}

export function placeToOpen({ button, ctrlKey, metaKey, shiftKey }: MouseEvent): PlaceToOpen {
  // Both can be true: Ctrl with Shift asks for a tab and a pane. Button 1 is the middle one.
  return { openInNewTab: ctrlKey || metaKey || button === 1, openInNewPane: shiftKey };
}

export async function openReferencedNote(zibId: string, options?: PlaceToOpen): Promise<void> {
  void recordUsage("clickReference");
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  if (!zib) return;
  // The passage is tried only for a plain press, since `&&` stops at the first false. Missing
  // options count as plain.
  const isPassage = !options?.openInNewTab && !options?.openInNewPane && (await passages().open(zib));
  if (!isPassage) await zib.goToZib(options);
}

/** Documents that others have shared, while they are read: each has a knowledge base of its own, in memory alone. */
export const openedSharedNotes = new Set<KnowledgeBaseId>();

/** Where a note stands to which something on screen refers. */
export function ownerOfReferenced(zibId: string): KnowledgeBaseId {
  const current = currentKnowledgeBaseId();
  const has = (id: KnowledgeBaseId) => getZibCollection(id).findOne(zibId, { reactive: false }) !== undefined;
  // The current knowledge base wins if it has the note, and is also the answer when none has it.
  return openedSharedNotes.size === 0 || has(current) ? current : ([...openedSharedNotes].find(has) ?? current);
}

/** From memory. */
export function findReferencedZib(zibId: string): ZibObject | undefined {
  return getZibCollection(currentKnowledgeBaseId()).findOne(zibId, { reactive: false });
}
