import dayjs from "dayjs";
import advancedFormat from "dayjs/plugin/advancedFormat.js";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { appClock } from "#client/runtime/app_clock.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { device } from "../needs.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "../zib/zib_by_key.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/**
 * An orphan names a parent that the knowledge base does not hold, or stands under a portal that cannot hold it: no outline
 * shows it. Orphans are parked under placeholders in a document of the day, remember their parents, and go home when those
 * have come back.
 */

const {
  KEY,
  MISSING_PARENT_DEBUG_INFO,
  MISSING_PARENT_ID,
  ORPHAN_PARENT,
  PARENT,
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: TRANSIENT,
} = ZibFieldKeys;
dayjs.extend(advancedFormat);
const HOME = ["Orphan"];
const silently = { pauseUndoRedo: true };

/**
 * Sends home whose parent has come back, and parks the others. Answers how many it parked. Waits until no notes are still
 * arriving: their parents may only be late.
 */
export async function parkOrphans(knowledgeBaseId: string): Promise<number> {
  const owner = resolveKnowledgeBaseId(knowledgeBaseId);
  const collection = getZibCollection(owner) as unknown as ClientCollection<ZibObject>;
  await collection.waitUntilFinishedFirstLoginSyncAndNotApplyingStagedChanges();
  await recoverOrphansWhoseParentReturned(owner);
  return withLock(`parkOrphans:${owner}`, async () => {
    const orphans = await collection.findManyAsync(await (await getTinyGraphAsync(owner)).checkOrphansAsync());
    if (orphans.length === 0) return 0;
    await writeGuarantee("parkOrphans", silently, async () => {
      const placeholders = new Map<string, ZibObject>();
      for (const orphan of orphans) {
        if (orphan[TRANSIENT]) await orphan.remove(RemoveReason.TRANSIENT_ORPHAN);
        else await park(orphan, placeholders);
      }
    });
    return orphans.length;
  });
}

/** Answers how many went home. */
export async function recoverOrphansWhoseParentReturned(knowledgeBaseId: string): Promise<number> {
  const home = await findZibWithKey(HOME, undefined, resolveKnowledgeBaseId(knowledgeBaseId));
  if (!home) return 0;
  return writeGuarantee("recoverOrphans", silently, async () => {
    let count = 0;
    for (const day of await home.childrenZibAsync()) {
      if (!day[ORPHAN_PARENT]) continue;
      for (const placeholder of await day.childrenZibAsync()) {
        for (const orphan of await placeholder.childrenZibAsync()) if (await returnToParent(orphan)) count++;
      }
    }
    return count;
  });
}

async function park(orphan: ZibObject, placeholders: Map<string, ZibObject>): Promise<void> {
  const lostParentId = orphan.parent!;
  let placeholder = placeholders.get(lostParentId);
  if (!placeholder) {
    const day = await documentOfTheDay(orphan.owner);
    placeholder = await createChildZib(day, { [KEY]: [`Parent ${day.numChildren() + 1}`] });
    placeholders.set(lostParentId, placeholder);
  }
  await orphan.update({
    [PARENT]: placeholder._id,
    [MISSING_PARENT_ID]: lostParentId,
    [MISSING_PARENT_DEBUG_INFO]: { s: undefined, r: "b", d: await device().getDeviceId() },
  });
}

async function documentOfTheDay(owner: string): Promise<ZibObject> {
  const date = dayjs(new appClock()).format(await getDateFormatFromDb());
  const home = await asyncGetOrCreateZibWithKey(HOME, undefined, owner);
  const day = await asyncGetOrCreateZibWithKey(["Orphans Discovered ", date], home._id, owner);
  if (!day[ORPHAN_PARENT]) await day.update({ [ORPHAN_PARENT]: true });
  return day;
}

async function returnToParent(orphan: ZibObject): Promise<boolean> {
  const parent = await getZibCollection(orphan.owner).findOneAsync(orphan[MISSING_PARENT_ID]);
  if (!parent || parent.isPortal() || (await parent.isDescendantOfAsync(orphan))) return false;
  await orphan.update({ [PARENT]: parent._id, [MISSING_PARENT_ID]: undefined });
  return true;
}
