import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

/** Nothing when the user gives up. */
export async function chooseNote(anchor: DOMRect): Promise<ZibObject | undefined> {
  return find(await askForNote(translate("Find a note"), anchor));
}

/** The same. Any note can become one, and with `mayBeNew` any name. */
export async function chooseTag(anchor: DOMRect, mayBeNew = false): Promise<ZibObject | undefined> {
  const make = (name: string) =>
    writeGuarantee("createTag", () => asyncGetOrCreateZibWithKey([name], undefined, currentKnowledgeBaseId()));
  const options = { wantsTag: true, create: mayBeNew ? make : undefined };
  return find(await askForNote(translate("Find a tag"), anchor, options));
}

const find = (zibId: string | undefined) => getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
