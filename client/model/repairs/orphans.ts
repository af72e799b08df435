import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { appClock } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useHeavyWorker } from "#client/storage/locks/storage_mode.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { device } from "../needs.ts";
import { createChildZib, idForOnly } from "../zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "../zib/zib_by_key.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/**
 * An orphan names a parent that the knowledge base does not hold, or stands under a portal that cannot hold it: no outline
 * shows it. Orphans are parked under placeholders in a document of the day, remember their parents, and go home when those
 * have come back.
 */

const {
  DEPRECATED_REPRESENTS_POWERUP_PROPERTY,
  KEY,
  MISSING_PARENT_DEBUG_INFO,
  MISSING_PARENT_ID,
  ORPHAN_PARENT,
  PARENT,
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: TRANSIENT,
} = ZibFieldKeys;
/**
 * Another window may just have removed what somebody writes into. The heavy worker finds a place for such lines, and tells all
 * windows.
 */
const CROSSED_EDITS_MS = 5000;
const HOME = ["Orphan"];
const silently = { pauseUndoRedo: true };
/** Two devices find the same orphans. */
const onlyOne = { onlyOne: true };

export interface ParkedOrphans {
  count: number;
  /** Where the last one stands now. */
  placeholder?: ZibObject;
}

/** Sends home whose parent has come back, and parks the others. */
export async function checkOrphansInBackground(owner = currentKnowledgeBaseId()): Promise<ParkedOrphans> {
  await waitUntilAllNotesAreHere(owner);
  await sendOrphansHome(owner);
  return withLock(`parkOrphans:${owner}`, async () => {
    const suspectIds = await (await getTinyGraphAsync(owner)).checkOrphansAsync();
    const parked: ParkedOrphans = { count: 0 };
    const placeholdersByLostId = new Map<string, ZibObject>();
    const suspects = await getZibCollection(owner).findManyAsync(suspectIds);
    if (suspects.length > 0 && useHeavyWorker) await sleep(CROSSED_EDITS_MS);
    const privateParentIds = await findPrivateParents(suspects, owner);
    for (const { _id } of suspects) {
      const zib = await getZibCollection(owner).findOneAsync(_id);
      if (!zib || !(await isOrphan(zib))) continue;
      await writeGuarantee("moveParentToMissingZib", silently, async () => {
        if (zib[TRANSIENT]) await zib.remove(RemoveReason.TRANSIENT_ORPHAN);
        else parked.placeholder = await moveParentToMissingZib(zib, placeholdersByLostId, privateParentIds);
      });
      parked.count++;
    }
    return parked;
  });
}

/** Parents may only be late, and in the middle of a write they may be anywhere. Never call it inside one. */
export async function waitUntilAllNotesAreHere(knowledgeBaseId: string): Promise<void> {
  const collection = getZibCollection(knowledgeBaseId) as unknown as ClientCollection<ZibObject>;
  await collection.waitUntilFinishedFirstLoginSyncAndNotApplyingStagedChanges();
  await waitUntilFinishedAllWriteGuarantees("checkOrphansInBackground");
}

/** Those that are still parked and whose parents exist again. Answers how many. */
export async function sendOrphansHome(knowledgeBaseId: string): Promise<number> {
  const home = await findZibWithKey(HOME, undefined, knowledgeBaseId);
  if (!home) return 0;
  return writeGuarantee("recoverOrphans", silently, async () => {
    let count = 0;
    for (const day of await home.childrenZibAsync()) {
      if (!day[ORPHAN_PARENT]) continue;
      for (const placeholder of await day.childrenZibAsync()) {
        for (const orphan of await placeholder.childrenZibAsync()) if (await checkRestoreMissingParent(orphan)) count++;
      }
    }
    return count;
  });
}

/** The graph index only suspects: a note that is in its place must never be moved because the index lags behind. */
async function isOrphan(zib: ZibObject): Promise<boolean> {
  // Strokes wait for their drawing, should it come back from the trash: alone they can't be seen.
  if (!zib.parent || zib.hasPowerup(BuiltInPowerupCode.DrawingItems)) return false;
  const parent = await zib.parentZibAsync();
  if (!parent || parent === zib || (await parent.isDescendantOfAsync(zib))) return true;
  const mayStandInPortal =
    zib.isPortal() ||
    // The tag of a table may live inside the table.
    zib.hasPowerup(BuiltInPowerupCode.UsedAsTag) ||
    !!(zib[DEPRECATED_REPRESENTS_POWERUP_PROPERTY] || zib[TRANSIENT]);
  return parent.isPortal() && !mayStandInPortal;
}

/** The lost parents below which everything was private, as far as the trash has them. */
async function findPrivateParents(orphans: readonly ZibObject[], owner: string): Promise<ReadonlySet<string>> {
  const parentIds = [...new Set(orphans.flatMap(({ parent }) => parent ?? []))];
  if (parentIds.length === 0) return new Set();
  try {
    const { fetchTrashRestoreData, privacyOfDeleted } = await import("../trash/deleted_zibs.ts");
    const { deletedZib } = await fetchTrashRestoreData(owner, parentIds, false);
    const isPrivate = await privacyOfDeleted(deletedZib, owner);
    return new Set(deletedZib.filter(isPrivate).map(({ _id }) => _id));
  } catch (error) {
    // The trash of a synced knowledge base is out of reach. Nobody could tell later either, so all count as private.
    console.warn("Whether lost notes were private is not known", error);
    return new Set(parentIds);
  }
}

/** Answers the placeholder. */
async function moveParentToMissingZib(
  orphan: ZibObject,
  placeholdersByLostId: Map<string, ZibObject>,
  privateParentIds: ReadonlySet<string>,
): Promise<ZibObject> {
  const lostParentId = orphan.parent!;
  let placeholder = placeholdersByLostId.get(lostParentId);
  if (!placeholder) {
    const day = await getOrphanDoc(orphan.owner);
    const id = await idForOnly(orphan.owner, `${day._id}:${lostParentId}`);
    placeholder = await createChildZib(day, { ...id, [KEY]: [`Parent ${day.numChildren() + 1}`] });
    if (privateParentIds.has(lostParentId)) await placeholder.setIsPrivate(true);
    placeholdersByLostId.set(lostParentId, placeholder);
  }
  await orphan.update({
    [PARENT]: placeholder._id,
    [MISSING_PARENT_ID]: lostParentId,
    [MISSING_PARENT_DEBUG_INFO]: { s: undefined, r: "b", d: await device().getDeviceId() },
  });
  return placeholder;
}

async function getOrphanDoc(owner: string): Promise<ZibObject> {
  const { dayTitle } = await import("#client/model/daily/day_title.ts");
  const date = dayTitle(new appClock(), await getDateFormatFromDb());
  const home = await asyncGetOrCreateZibWithKey(HOME, undefined, owner, onlyOne);
  const day = await asyncGetOrCreateZibWithKey(["Orphans Discovered ", date], home._id, owner, onlyOne);
  await day.addTypeParent(home);
  await day.update({ [ORPHAN_PARENT]: true });
  return day;
}

async function checkRestoreMissingParent(orphan: ZibObject): Promise<boolean> {
  const parent = await getZibCollection(orphan.owner).findOneAsync(orphan[MISSING_PARENT_ID]);
  if (!parent || parent === orphan || parent.isPortal() || (await parent.isDescendantOfAsync(orphan))) return false;
  await orphan.update({ [PARENT]: parent._id, [MISSING_PARENT_ID]: undefined });
  return true;
}
