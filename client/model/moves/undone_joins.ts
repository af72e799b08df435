import type { StoredDocument } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { withoutRemoval } from "../trash/deleted_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const NOT_FOR_UNDO = { dontAddToUndoRedo: true };

/**
 * The line stands again where it stood, or in the place of what it stood in, with its words and what was below it. The text that
 * it was joined with is removed.
 */
export async function undoJoin(
  collection: ClientCollection<ZibObject>,
  removed: StoredDocument,
  childIds: readonly string[],
  settle: (line: ZibObject) => Promise<ChangeSet>,
): Promise<void> {
  const { _id } = removed;
  await withLock(`undoJoin:${_id}`, async () => {
    if (await collection.findOneAsync(_id)) return;
    await writeGuarantee("undoJoin", async () => {
      const line = await collection.insert(withoutRemoval(removed), NOT_FOR_UNDO);
      const changes = await settle(line);
      if (Object.keys(changes).length > 0) await collection.update(_id, { $set: changes }, NOT_FOR_UNDO);
      for (const child of await collection.findManyAsync([...childIds])) {
        // The line may have stood in the other one, too, and be back in what stood beside it.
        if (await line.isDescendantOfAsync(child)) continue;
        await collection.update(child._id, { $set: { [ZibFieldKeys.PARENT]: _id } }, NOT_FOR_UNDO);
      }
    });
  });
}

/** The same for a note that nothing was joined with, and that has its place still. */
export const bringBack = (collection: ClientCollection<ZibObject>, removed: StoredDocument): Promise<void> =>
  undoJoin(collection, removed, [], async () => ({}));
