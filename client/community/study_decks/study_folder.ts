/*
 * Finds the folder for study material in the current knowledge base, or makes it. The synced
 * setting keeps the folder's id by knowledge base, and both studyFolder and isInStudyFolder go by
 * that id, so renaming or moving the folder changes nothing. Only direct children count as being
 * in it.
 */
import { createDocument } from "#client/model/documents/new_documents.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** By knowledge base. The folder can have any name, and stand anywhere. */
const studyFolderIds = createNestedSetting<string>({
  key: "studyDecksFolderIds",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

/**
 * A function, so that the text is translated when it is asked for and not when the module loads.
 */
export const nameOfStudyFolder = (): string => translate("Study decks");

/** Where study material from others goes, if nobody says otherwise. */
export function studyFolder(): Promise<ZibObject> {
  const owner = currentKnowledgeBaseId();
  // Looking and creating happen under one lock for the knowledge base: two calls at once would
  // otherwise both find nothing and make two folders.
  return withLock(`studyFolder:${owner}`, async () => {
    const known = await getZibCollection(owner).findOneAsync(studyFolderIds.getNested(owner) ?? "");
    if (known) return known;
    const fields = { [ZibFieldKeys.KEY]: [nameOfStudyFolder()] };
    const created = await createDocument(owner, { isFolder: true, fields });
    // Stored before the lock is released, so the next caller finds it.
    await studyFolderIds.setNested(owner, created._id, NOT_FOR_UNDO);
    return created;
  });
}

/** Nobody has chosen another place for it. */
export const isInStudyFolder = ({ owner, parent }: ZibObject): boolean =>
  parent !== null && parent === studyFolderIds.getNested(owner);
