import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** Nothing when the user gives up. */
export async function chooseNote(anchor: DOMRect): Promise<ZibObject | undefined> {
  return find(await askForNote(translate("Find a note"), anchor));
}

/** The same. Any note can become one. */
export async function chooseTag(anchor: DOMRect): Promise<ZibObject | undefined> {
  return find(await askForNote(translate("Find a tag"), anchor, { wantsTag: true }));
}

const find = (zibId: string | undefined) => getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
