import "#client/model/portals/outline_text.ts";
import type { SelectedText } from "#client/editor/line/needs.ts";
import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { hidesPrivate, isShared, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";

/** As `readSharedOutline` writes it behind each line. */
export const idTag = (zibId: string): string => `<ZibId>${zibId}</ZibId>`;

/**
 * A note with everything below it, as Markdown, also what is folded. Of one with too many lines only those at its top, with their ids,
 * by which they can be read.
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
      withCollapsed: "lines",
    }).text,
    isCut: false,
  };
}

/** As Markdown. */
export function readSharedWords({ after, before, words }: SelectedText) {
  const hidesZib = hidesPrivate(currentKnowledgeBaseId());
  const read = (text: RichText) => RichTextStore.toMarkdown(text, { hidesZib });
  return { before: read(before), words: read(words), after: read(after) };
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
