/*
 * Puts removed Zibs back among the living and mends what pointed at them. `restoreDeletedZibs`
 * widens the choice to what it needs, inserts that under a lock, and then repairs links, select
 * cells and exam plans. `bringBackRemovedZib` takes the same way after it has gathered the
 * descendants that went along. References to Zibs that stay gone are rewritten before the insert,
 * to a merge survivor or to the last known text. The order matters, because the repairs look up
 * Zibs that may exist only once `insertZibs` is done.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import { REMOVED_AS_DESCENDANT } from "#client/records/remove_reason.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { groupedBy } from "#client/runtime/values/records.ts";
import { appClock } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { examPlans } from "../decks/needs.ts";
import { findZibThisWasMergedInto } from "../merging/merge_history.ts";
import { keysForOrder } from "../order_keys.ts";
import { isSelectProperty } from "../properties/property_writing.ts";
import { sendOrphansHome } from "../repairs/orphans.ts";
import {
  createRichTextWithSingleReferenceFromId,
  getZibIdsFromRichText,
  isRichTextZibReferenceItem,
  remapZibReferencesAndInlineLinks,
} from "../rich_text/rich_text_store.ts";
import { shownText, type ZibText } from "../rich_text/zib_texts.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { may2026UpgradeZibsBatch } from "../upgrades/on_demand.ts";
import { asyncGetOrCreateZibWithKey } from "../zib/zib_by_key.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import {
  type DeletedZib,
  fetchDeletedChildren,
  fetchDeletedHolders,
  fetchMissingDeletedAncestors,
  fetchTrashRestoreData,
  isRestorable,
  privacyOfDeleted,
  withoutRemoval,
} from "./deleted_zibs.ts";

const { ALIASES, DELETION_REASON, FIELD_TYPE, KEY, LOST_LINKS, PARENT, PARENT_FRACTIONAL_INDEX, VALUE } = ZibFieldKeys;

/**
 * Brings removed Zibs back under their old ids, with their cards, their drawings and the removed Zibs above them. Lines of
 * a Zib that was merged since go to the one that took it in. What has no parent to go back to gathers in a document of the
 * day. Answers the restored Zibs.
 */
export async function restoreDeletedZibs(
  zibs: readonly DeletedZib[],
  owner = currentKnowledgeBaseId(),
): Promise<ZibObject[]> {
  // A second click finds them alive.
  const restored = await withLock(`restoreDeletedZibs:${owner}`, async () => {
    const deleted = await withAllThatTheyNeed(zibs, owner);
    if (deleted.length === 0) return [];
    const ids = deleted.map(({ _id }) => _id);
    // Cards are asked for with the widened list of ids, so the ancestors and holders that join in
    // get theirs too.
    const { deletedCards } = await fetchTrashRestoreData(owner, ids, true);
    return writeGuarantee("restoreDeletedZibs", async () => {
      const inserted = await insertZibs(deleted, owner);
      await may2026UpgradeZibsBatch(inserted, "restoreDeletedZibs");
      await undoHistory.includingCards(async () => {
        await inSlices(deletedCards, (card) => getCardCollection(owner).insert(withoutRemoval(card)));
      });
      // This has to follow the insert: the Zib whose words lost a link may itself be among those
      // that just came back.
      await bringBackLinks(deleted, owner);
      await bringBackOptions(deleted, owner);
      for (const exam of inserted.filter((zib) => zib.getExamDate())) await examPlans().bringBack(exam);
      return inserted;
    });
  });
  if (restored.length > 0) await sendOrphansHome(owner);
  return restored;
}

/** For `bringBackZib`, in the heavy worker: it alone can have the removal stored while a window writes. */
export async function bringBackRemovedZib(zibId: string, owner: string): Promise<void> {
  // The next read goes to the stored tables of removed documents, so a removal that is not stored
  // yet would be missed.
  await getDatabaseCache().flushToDatabaseStore("bringBackZib", [owner]);
  const { deletedZib: removed } = await fetchTrashRestoreData(owner, [zibId], false);
  // Goes down one level in each round. With A removed, B below it and C below B, the rounds add B,
  // then C, then find nothing and end.
  for (let above = removed; above.length > 0; ) {
    const children = await fetchDeletedChildren(
      owner,
      above.map(({ _id }) => _id),
    );
    // A child that was removed on its own has a reason without this ending. It stays in the trash,
    // and so does what is below it.
    above = children.filter((child) => child[DELETION_REASON]?.endsWith(REMOVED_AS_DESCENDANT));
    // `above` starts as the same array as `removed`, but by now it is the new level, so the push
    // doesn't change the list that the next round goes through.
    removed.push(...above);
  }
  // It may be gone because it was merged. It is needed all the same.
  await restoreDeletedZibs(
    removed.map((zib) => ({ ...zib, [DELETION_REASON]: undefined })),
    owner,
  );
}

/**
 * Ancestors come first, then the chosen Zibs, then the holders of their drawings and of what was
 * learnt from them. An empty answer means that nothing may come back.
 */
async function withAllThatTheyNeed(zibs: readonly DeletedZib[], owner: string): Promise<DeletedZib[]> {
  const mayComeBack = (zib: DeletedZib) => isRestorable(zib, owner);
  // The list may be older than what another window has restored.
  await getZibCollection(owner).findManyAsync(zibs.map(({ _id }) => _id));
  const chosen = zibs.filter(mayComeBack);
  // An ancestor that may not come back, such as a merged one, ends the climb: it is filtered out
  // before the next round asks for parents.
  const visible = [...(await fetchMissingDeletedAncestors(owner, chosen, mayComeBack)), ...chosen];
  if (visible.length === 0) return [];
  const ids = visible.map(({ _id }) => _id);
  const holders = (await fetchDeletedHolders(owner, ids)).filter(mayComeBack);
  // A holder can also have been chosen and then stands in both lists. The Map keeps one entry for
  // each id, as a second insert under the same id must not happen.
  return [...new Map([...visible, ...holders].map((zib) => [zib._id, zib])).values()];
}

async function insertZibs(deleted: readonly DeletedZib[], owner: string): Promise<ZibObject[]> {
  const collection = getZibCollection(owner);
  const ids = new Set(deleted.map(({ _id }) => _id));
  // Holds only parents that are neither alive nor coming back in this call. For others the lookup
  // below falls back to the Zib's own parent, and a Zib without a parent stays without one.
  const homesByLostId = new Map<string, string>();
  for (const parentId of new Set(deleted.flatMap(({ parent }) => parent ?? []))) {
    if (ids.has(parentId) || (await collection.findOneAsync(parentId))) continue;
    const survivor = await collection.findOneAsync(await findZibThisWasMergedInto(parentId, owner));
    // If P was merged into S, P leads to S. If S is a portal, or nothing took P in, P leads to the
    // document of the day. The loop awaits each parent in turn, so the second lost parent finds
    // the document that the first one made.
    homesByLostId.set(parentId, (survivor && !survivor.isPortal() ? survivor : await getDeletedZibDocument(owner))._id);
  }
  const documents = await withoutLostReferences(deleted, owner);
  const inserted: ZibObject[] = [];
  // Some share their looks into the store. Behind all at once, what somebody writes meanwhile would wait for half a minute.
  await inSlices(documents, async (zib) => {
    const home = homesByLostId.get(zib.parent ?? "") ?? zib.parent;
    inserted.push(await collection.insert({ ...withoutRemoval(zib), [PARENT]: home }));
  });
  // Needs the final parents, since a new home may already have a line with the same order key.
  await placeApart(inserted, owner);
  return inserted;
}

/** Into the words elsewhere that were links to these Zibs, unless somebody has changed them since. */
async function bringBackLinks(restored: readonly DeletedZib[], owner: string): Promise<void> {
  // From the Zib that has the words, to position and text, to the restored id. A link lost at
  // element 1 with the text "there" is kept under `1 there`.
  const targets = new Map<string, Map<string, string>>();
  for (const { _id, [LOST_LINKS]: links } of restored) {
    for (const { zibId, text, at } of links ?? []) {
      // Entries without a text belong to select cells and are left to `bringBackOptions`.
      if (!text) continue;
      if (!targets.has(zibId)) targets.set(zibId, new Map());
      targets.get(zibId)!.set(`${at} ${text}`, _id);
    }
  }
  const { INLINE_LINK, INLINE_LINK_URL } = RichTextMark;
  await inSlices(await getZibCollection(owner).findManyAsync([...targets.keys()]), async (zib) => {
    const withLinks = (text: RichText) =>
      remapZibReferencesAndInlineLinks(text, (element) => {
        // A reference or a newer link at this place is kept.
        const isFree = !isRichTextZibReferenceItem(element) && !element[INLINE_LINK] && !element[INLINE_LINK_URL];
        // Position and text must both fit. When somebody has put an element before "there", it is
        // looked up as `2 there` and stays plain.
        const target = isFree ? targets.get(zib._id)!.get(`${text.indexOf(element)} ${element.text}`) : undefined;
        return target ? { ...element, [INLINE_LINK]: target } : element;
      });
    const { key, value } = zib;
    // A field that the Zib doesn't have is left out, so the update doesn't create it.
    await zib.update({ ...(key && { [KEY]: withLinks(key) }), ...(value && { [VALUE]: withLinks(value) }) });
  });
}

/** Into the cells that had them, unless something else has been chosen there since. */
async function bringBackOptions(restored: readonly DeletedZib[], owner: string): Promise<void> {
  const lost = restored.flatMap(({ _id, [LOST_LINKS]: links }) =>
    (links ?? []).filter(({ text }) => !text).map(({ at, zibId }) => ({ at, zibId, optionId: _id })),
  );
  const byCell = groupedBy(lost, ({ zibId }) => zibId);
  await inSlices(await getZibCollection(owner).findManyAsync([...byCell.keys()]), async (cell) => {
    const column = await cell.getSlotThisRepresentsAsync();
    // The column may be gone or have another kind by now. Then the cell keeps what it has.
    if (!column || !isSelectProperty(column)) return;
    const { hasSeveral } = columnKindOf(column[FIELD_TYPE]);
    const value = [...(cell.value ?? [])];
    // Lower positions go first, so that the later ones still fit. If a and c were lost at 0 and 2
    // and b, d remain, a gives a, b, d and c then lands between b and d. With c first, it would
    // end up behind d.
    for (const { at, optionId } of byCell.get(cell._id)!.sort((a, b) => a.at - b.at)) {
      // A cell for one choice takes an option only while it is empty, so a second lost option
      // finds it filled. A cell for several takes more as long as it holds nothing but references.
      const isFree = value.length === 0 || (hasSeveral && value.every(isRichTextZibReferenceItem));
      if (isFree) value.splice(at, 0, ...createRichTextWithSingleReferenceFromId(optionId));
    }
    await cell.update({ [VALUE]: value });
  });
}

/** Others may have come to their places since. Two lines with one order key stand in another order on each device. */
async function placeApart(restored: readonly ZibObject[], owner: string): Promise<void> {
  const collection = getZibCollection(owner);
  const ids = new Set(restored.map(({ _id }) => _id));
  await inSlices([...new Set(restored.flatMap(({ parent }) => parent ?? []))], async (parentId) => {
    const lines = (await (await collection.findOneAsync(parentId))?.getChildrenWithFractionalIndicesAsync()) ?? [];
    // Only neighbours are compared, which relies on the lines coming sorted by `f`. A clash
    // between two lines that were both here before is left alone.
    const isTaken = lines.some(({ i, f }, at) => {
      const before = lines[at - 1];
      return before?.f === f && (ids.has(i) || ids.has(before.i));
    });
    if (!isTaken) return;
    const updates = keysForOrder(lines).map(([_id, key]) => ({ _id, set: { [PARENT_FRACTIONAL_INDEX]: key } }));
    await collection.updateMany(updates);
  });
}

/** Their texts refer to what has taken in a Zib that was merged since, and hold the last names of others that are gone. */
export async function withoutLostReferences(deleted: readonly DeletedZib[], owner: string): Promise<DeletedZib[]> {
  // References among the Zibs that come back together need no heir and stay as they are.
  const ids = new Set(deleted.map(({ _id }) => _id));
  const referredIds = new Set(deleted.flatMap((zib) => [zib[KEY], zib[VALUE]]).flatMap(getZibIdsFromRichText));
  const heirs = await findHeirs(
    [...referredIds].filter((id) => !ids.has(id)),
    owner,
  );
  // Answers new objects, with only key and value replaced; the preview uses this too, without
  // restoring anything.
  return deleted.map((zib) => ({
    ...zib,
    ...(zib[KEY] && { [KEY]: withHeirs(zib[KEY], heirs) }),
    ...(zib[VALUE] && { [VALUE]: withHeirs(zib[VALUE], heirs) }),
  }));
}

/** What stands for a Zib that has gone since: the one that took it in, or else its last name. */
type Heir = { survivorId: string } | { lastText: ZibText; wasPrivate: boolean };

async function findHeirs(zibIds: readonly string[], owner: string): Promise<ReadonlyMap<string, Heir>> {
  const collection = getZibCollection(owner);
  const heirs = new Map<string, Heir>();
  const present = new Set((await collection.findManyAsync([...zibIds])).map(({ _id }) => _id));
  const goneIds = zibIds.filter((id) => !present.has(id));
  // Without gone ids the trash need not be read at all.
  if (goneIds.length === 0) return heirs;
  const { deletedZib } = await fetchTrashRestoreData(owner, goneIds, false);
  const isPrivate = await privacyOfDeleted(deletedZib, owner);
  for (const zib of deletedZib) {
    const { _id, [KEY]: key, [ALIASES]: aliases } = zib;
    // A Zib without a key gets no entry here. Unless a survivor is found below, references to it
    // stay unchanged.
    if (key) heirs.set(_id, { lastText: { key, aliases: aliases ?? [] }, wasPrivate: isPrivate(zib) });
  }
  // Comes after the last names so that a survivor replaces them: a merged Zib lies in the trash
  // too, and would otherwise be shown as gone.
  for (const id of goneIds) {
    const survivor = await collection.findOneAsync(await findZibThisWasMergedInto(id, owner));
    if (survivor) heirs.set(id, { survivorId: survivor._id });
  }
  return heirs;
}

function withHeirs(text: RichText, heirs: ReadonlyMap<string, Heir>): RichText {
  return remapZibReferencesAndInlineLinks(text, (element) => {
    if (!isRichTextZibReferenceItem(element)) return element;
    const heir = heirs.get(element._id);
    if (!heir) return element;
    if ("survivorId" in heir) return { ...element, _id: heir.survivorId };
    const textOfDeletedZib = shownText(heir.lastText, element.aliasId);
    // The `_id` stays in the element, so it still names the removed Zib. `wasPrivate` is added
    // only when it is true.
    return { ...element, textOfDeletedZib, ...(heir.wasPrivate && { wasPrivate: true }) };
  });
}

/**
 * The title is what finds the document again, so what is restored on one day gathers in one place.
 * `getMonth` counts from 0, hence 5 March gives 3/5.
 */
async function getDeletedZibDocument(owner: string): Promise<ZibObject> {
  const now = new appClock();
  const date = `${now.getMonth() + 1}/${now.getDate()}/${now.getFullYear()}`;
  const title = translate("Restored from Trash on {{date}}", { date });
  const document = await asyncGetOrCreateZibWithKey([title], undefined, owner);
  const { RestoredFromTrash } = BuiltInPowerupCode;
  await document.setIsDocument(true, { preventSettingTemporaryForceMakeZibEditable: true });
  const dateSlot = PowerupSlotCodes.RestoredFromTrash.Date;
  // Also runs when the document was already there, so the property has the time of the latest
  // restore that needed it.
  await document.setPowerupProperty(RestoredFromTrash, dateSlot, [now.toString()]);
  return document;
}
