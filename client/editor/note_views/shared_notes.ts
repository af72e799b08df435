import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";

/*
 * Notes as assistants get them. What the user has made private does not exist for them, neither by itself nor within another
 * note: whatever gives notes to a model reads them here.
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

export const sharedText = ({ owner }: ZibObject, text: RichText | null | undefined): string =>
  RichTextStore.toString(text, { knowledgeBaseId: owner, excludeImages: true, hidesZib: hidesPrivate(owner) });

/** What a note or a line is called. */
export const sharedName = (zib: ZibObject): string => sharedText(zib, zib.key);

/** The same, with the back of a card, in the way in which models write cards. */
export const sharedLine = (zib: ZibObject): string =>
  sharedName(zib) + (zib.value?.length ? ` >> ${sharedText(zib, zib.value)}` : "");

/** As `readSharedOutline` writes it behind each line. */
export const idTag = (zibId: string): string => `<ZibId>${zibId}</ZibId>`;

/**
 * A note with everything below it, as Markdown. Of one with too many lines only those at its top, with their ids, by which they
 * can be read.
 */
export async function readSharedOutline(zib: ZibObject, mostLines: number): Promise<{ text: string; isCut: boolean }> {
  await flushAllTextCaches();
  const count = zib.numDescendants();
  if (count > mostLines) {
    const parts = (await zib.childrenZibAsync()).filter(isShared).slice(0, mostLines);
    return { text: parts.map((part) => `- ${sharedName(part)} ${idTag(part._id)}`).join("\n"), isCut: true };
  }
  const shown = [zib, ...(await zib.allDescendantsAndZibInDescendantPortalsAsync())];
  const referredTo = shown.flatMap((each) => RichTextStore.getZibIdsFromRichText(each.getText()));
  await getZibCollection(zib.owner).findManyAsync(referredTo);
  const outline = zib.portalContext(zib._id);
  return {
    text: outline.buildCopyMarkdown({
      appendZibIdTagToEachBullet: true,
      filterZib: isShared,
      hidesZib: hidesPrivate(zib.owner),
    }).text,
    isCut: false,
  };
}

/** Before people get a document: they get what is private in it too, if the user says so. */
export async function confirmNoPrivateChildren(document: ZibObject): Promise<boolean> {
  const numOfPrivateZibs = await document.getNumberOfPrivateChildrenAsync();
  // Also when only the folder is private in which it stands.
  if (!isShared(document)) {
    return confirmUser(translate("This document is private. Are you sure you want to share it?"));
  }
  return (
    numOfPrivateZibs === 0 ||
    confirmUser(
      translate(
        "You have {{numOfPrivateZibs, number}} private bullets on this document. Are you sure you want to share it?",
        { numOfPrivateZibs },
      ),
    )
  );
}
