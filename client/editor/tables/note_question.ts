import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** Nothing when the user gives up. */
export async function chooseNote(anchor: DOMRect, label: string): Promise<ZibObject | undefined> {
  return getZibCollection(currentKnowledgeBaseId()).findOneAsync(await askForNote(label, anchor));
}
