import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DELETED_AT, type StoredDocument, SyncFieldKeys } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { appClock } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { isOfOlderVersion } from "../zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey } from "../zib/zib_by_key.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { type DeletedZib, fetchDeletedCards, fetchDeletedZibs, isRestorable } from "./deleted_zibs.ts";

const { DELETION_REASON, PARENT } = ZibFieldKeys;

/**
 * Brings removed Zibs back under their old ids, with their cards and the removed Zibs above them. What has no parent to go
 * back to gathers in a document of the day. Answers the restored Zibs.
 */
export async function restoreDeletedZibs(
  zibs: readonly DeletedZib[],
  knowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
): Promise<ZibObject[]> {
  const owner = resolveKnowledgeBaseId(knowledgeBaseId);
  const wanted = zibs.filter((zib) => isRestorable(zib, owner));
  const deleted = [...(await removedAncestors(wanted, owner)), ...wanted];
  if (deleted.length === 0) return [];
  const cards = await fetchDeletedCards(owner, deleted);
  const collection = getZibCollection(owner);

  return writeGuarantee("restoreDeletedZibs", async () => {
    const ids = new Set(deleted.map(({ _id }) => _id));
    const isHomeless = ({ parent }: DeletedZib) => !!parent && !ids.has(parent) && !collection.findOneRaw(parent);
    const homeless = deleted.some(isHomeless) ? await documentForRestored(owner) : undefined;
    // All at once: they share their looks into the store.
    const restored = await Promise.all(
      deleted.map((zib) =>
        collection.insert({ ...withoutRemoval(zib), ...(isHomeless(zib) && { [PARENT]: homeless?._id }) }),
      ),
    );
    if (restored.some(isOfOlderVersion)) {
      const { upgradeZib } = await import("../upgrades/powerup_format.ts");
      for (const zib of restored) await upgradeZib(zib);
    }
    await undoHistory.includingCards(async () => {
      await Promise.all(cards.map((card) => getCardCollection(owner).insert(withoutRemoval(card))));
    });
    return restored;
  });
}

/** As far up as the removed ones reach, so that a line does not come back without its document. */
async function removedAncestors(zibs: readonly DeletedZib[], owner: string): Promise<DeletedZib[]> {
  const collection = getZibCollection(owner);
  const known = new Set(zibs.map(({ _id }) => _id));
  const ancestors: DeletedZib[] = [];
  for (let below = zibs; below.length > 0; ) {
    const parents = [...new Set(below.flatMap(({ parent }) => parent ?? []))].filter((id) => !known.has(id));
    for (const id of parents) known.add(id);
    const live = new Set((await collection.findManyAsync(parents)).map(({ _id }) => _id));
    below = await fetchDeletedZibs(
      owner,
      parents.filter((id) => !live.has(id)),
    );
    ancestors.unshift(...below);
  }
  return ancestors;
}

function withoutRemoval(document: StoredDocument): StoredDocument {
  const {
    [DELETED_AT]: _deletedAt,
    [DELETION_REASON]: _reason,
    [SyncFieldKeys.X_NUMBER_ID]: _numberId,
    ...fields
  } = document;
  return fields;
}

async function documentForRestored(owner: string): Promise<ZibObject> {
  const now = new appClock();
  const date = `${now.getMonth() + 1}/${now.getDate()}/${now.getFullYear()}`;
  const title = translate("Restored from Trash on {{date}}", { date });
  const document = await asyncGetOrCreateZibWithKey([title], undefined, owner);
  const { Document, RestoredFromTrash } = BuiltInPowerupCode;
  await document.addPowerupByCode(Document);
  const dateSlot = PowerupSlotCodes.RestoredFromTrash.Date;
  await document.setPowerupProperty(RestoredFromTrash, dateSlot, [now.toString()]);
  return document;
}
