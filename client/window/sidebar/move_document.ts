/*
 * Carries out a drop in the document list. A drop with a folder moves the document among its
 * children; one without gives it an order key at the top level and takes it out of its parent. The
 * question about sharing comes last, when the new place is written.
 */
import { askToUnshare } from "#client/model/moves/ask_to_unshare.ts";
import { FIRST_ORDER_KEY, fractionalPositionsForInsert } from "#client/model/order_keys.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { DropPlace } from "./document_rows.ts";
import type { DocumentSidebarData } from "./document_sections.ts";

const { FOLDER_OPEN, PARENT_FRACTIONAL_INDEX } = ZibFieldKeys;

/** Puts a document where it was dropped, as one step for undo. */
export async function moveDocument(zibId: string, place: DropPlace, data: DocumentSidebarData): Promise<void> {
  const collection = getZibCollection(currentKnowledgeBaseId());
  const [zib, folder, before] = await Promise.all(
    [zibId, place.folderId, place.beforeId].map((id) => (id ? collection.findOneAsync(id) : undefined)),
  );
  if (!zib) return;
  // Read before the move, as the ancestors are different ones afterwards.
  const wasPrivate = zib.getHasAncestorWithPrivatePowerup();
  await writeGuarantee("moveDocument", async () => {
    if (folder) {
      // Without a document to stand before, the index is past every child, which means the end.
      const index = before ? folder.indexOfChild(before[X_NUMBER_ID]) : Number.POSITIVE_INFINITY;
      await folder.moveZibs([zibId], folder, index, { dontUncollapse: true });
      if (place.isInto) await folder.update({ [FOLDER_OPEN]: true });
      return;
    }
    // At the top level only documents have an order.
    const top = data.sections.find(({ sectionKey }) => sectionKey === "documents")?.children ?? [];
    const siblings = top.map((document) => ({ i: document.zibId, f: document.sidebarSortIndex ?? FIRST_ORDER_KEY }));
    const index = place.beforeId ? siblings.findIndex(({ i }) => i === place.beforeId) : siblings.length;
    // Before c in a, c the index is 1. The result is a list of pairs, so siblings can get new keys
    // along with the moved one.
    const keys = fractionalPositionsForInsert(zibId, siblings, index);
    const write = (id: string, $set: ChangeSet) => collection.update(id, { $set });
    await Promise.all(keys.map(([id, key]) => write(id, { [PARENT_FRACTIONAL_INDEX]: key })));
    if (zib.parent) await zib.setParent(null);
  });
  // What was private already has no new readers to lose.
  if (!wasPrivate) await askToUnshare([zib]);
}
