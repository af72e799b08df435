import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import {
  baseRemoveReason,
  REMOVED_ALONG,
  REMOVED_AS_DESCENDANT,
  type RemoveReason,
} from "#client/records/remove_reason.ts";
import { FieldLocation } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { groupsInSlices } from "#client/runtime/waiting/time_slices.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { removalDialogs, toasts } from "../needs.ts";
import { richTextToString } from "../rich_text/plain_text.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { isSettledByWorker } from "../zib/new_zib.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { abandonedZibs } from "./abandoned_zibs.ts";
import { cleanUpBeforeRemoval } from "./clean_ups.ts";
import { isReferredTo, type LeavingZib, numbersInSubtrees, zibsToRemove } from "./leaving_zibs.ts";
import { keepTextOfRemoved } from "./references_to_removed.ts";

export interface RemoveOptions {
  /** Also Zibs that stand for a powerup. */
  allowRemovePowerup?: boolean;
  /** `false`: the children take the place of the Zib. */
  removeChildren?: boolean;
  /** `false`: references to the Zib stay as they are. */
  updateReferences?: boolean;
  /** Ids of others that go too, but not what is below them: those that would have no place where they can be seen. */
  alsoRemoved?: ReadonlySet<string>;
  skipLargeDeletionConfirmation?: boolean;
}

/** The only way in which a Zib leaves its knowledge base. */
export interface Removal {
  /**
   * Removes the Zib and what is below it. References elsewhere keep its name. Answers whether it is gone: with 100 Zibs or
   * more the user is asked first, and the removal follows later or never.
   */
  remove(reason: RemoveReason, options?: RemoveOptions): Promise<boolean>;
  /** What would be left without a place where it can be seen. */
  getAbandonedZibIdsInToRemove(): Promise<Set<string>>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Removal {}
}

/** From so many on the user is asked first. */
const LARGE_REMOVAL = 100;
const { DailyDocument, PDFHighlight, PDFPageNumber, TagTemplate } = BuiltInPowerupCode;
const { DELETION_REASON, EMBEDDED_SEARCH_ID, FIELD_LOCATION, LAST_TIME_TEMPLATE_DESCENDANT_DELETED, LOST_LINKS } =
  ZibFieldKeys;

defineZibMethods<Removal>(
  { write: ["remove"] },
  {
    remove(reason, options) {
      return removeZibs([this], reason, options);
    },
    getAbandonedZibIdsInToRemove() {
      return abandonedZibs(this);
    },
  },
);

/** The same for a selection, as one removal: the user is asked once, and thousands of lines go in a second or two. */
export async function removeZibs(
  zibs: readonly ZibObject[],
  reason: RemoveReason,
  options: RemoveOptions = {},
): Promise<boolean> {
  if (!reason) throw new Error("Need deletionReason");
  const refused = options.allowRemovePowerup ? [] : zibs.filter((zib) => zib.isPowerup());
  for (const zib of refused) await refuseToRemovePowerup(zib);
  const days = options.updateReferences === false ? [] : await daysNamedElsewhere(zibs);
  const removed = zibs.filter((zib) => !refused.includes(zib) && !days.includes(zib));
  if (days.length > 0) {
    const titles = days.map((zib) => zib.getKeyAsString()).join(", ");
    toasts().info(
      translate("Days that other notes name are not deleted, only what stands on them: {{titles}}", { titles }),
    );
    if (options.removeChildren !== false) for (const day of days) removed.push(...(await day.childrenZibAsync()));
  }
  if (removed.length === 0) return false;

  const below = options.removeChildren === false ? 0 : removed.reduce((sum, zib) => sum + zib.numDescendants(), 0);
  if (isLargeRemoval(removed, below) && !options.skipLargeDeletionConfirmation) {
    // Not awaited: nothing may wait for a person inside a write.
    void askThenRemove(removed, reason, options, below);
    return false;
  }
  await runRemoval(removed, reason, options);
  return refused.length + days.length === 0;
}

/** A day in a table, or in a sentence, is a reference to the page of that day: both would lose it. */
async function daysNamedElsewhere(removed: readonly ZibObject[]): Promise<ZibObject[]> {
  const days = removed.filter((zib) => zib.hasPowerup(DailyDocument));
  if (days.length === 0) return [];
  const graph = await days[0]!.getTinyGraphAsync();
  const numberOf = (zib: ZibObject) => zib[X_NUMBER_ID] ?? 0;
  const leaving = numbersInSubtrees(graph, removed.map(numberOf));
  return days.filter((day) => isReferredTo(graph, numberOf(day), leaving));
}

/** `below`: how many go with those that were chosen. Of several, the chosen ones are part of the number. */
export function isLargeRemoval(zibs: readonly ZibObject[], below: number): boolean {
  return countOfRemoval(zibs, below) >= LARGE_REMOVAL;
}

const countOfRemoval = (zibs: readonly ZibObject[], below: number) => (zibs.length > 1 ? zibs.length : 0) + below;

async function askThenRemove(
  zibs: readonly ZibObject[],
  reason: string,
  options: RemoveOptions,
  below: number,
): Promise<void> {
  if (await confirmLargeRemoval(zibs, reason, below, options)) await runRemoval(zibs, reason, options);
}

function runRemoval(zibs: readonly ZibObject[], reason: string, options: RemoveOptions): Promise<void> {
  return writeGuarantee("runRemove", async () => {
    // Somebody may have been faster.
    const tops = zibs.filter((zib) => zib.refind({ reactive: false }));
    const [first] = tops;
    if (!first) return;
    const { alsoRemoved = [], removeChildren = true, updateReferences = true } = options;
    const collection = getZibCollection(first.owner);
    const parents = await collection.findManyAsync([...new Set(tops.flatMap((zib) => zib.parent ?? []))]);
    const parentsById = new Map(parents.map((parent) => [parent._id, parent]));
    const parentOf = (zib: ZibObject) => parentsById.get(zib.parent ?? "");
    const isTemplate = (zib: ZibObject) => zib.hasPowerup(TagTemplate);
    const templates = await Promise.all(
      parents.map((parent) => parent.firstAncestorMatchingPredicateAsync(isTemplate, { includeSelf: true })),
    );
    const slots = await Promise.all(tops.map((zib) => zib.getSlotThisRepresentsAsync()));
    const holders = new Set(tops.filter((_, i) => slots[i]).map(parentOf));
    const askers = new Set(tops.filter((zib) => zib.getIsCardItem()).map(parentOf));
    const pages = new Set(tops.filter((zib) => zib.hasPowerup(PDFHighlight)).map(parentOf));

    for (const zib of tops.filter(isTemplate)) await keepSlotsOfTemplate(zib, parentOf(zib));
    if (removeChildren) {
      const others = await collection.findManyAsync([...alsoRemoved]);
      await runRemoval(others, `${reason}${REMOVED_ALONG}`, { ...options, removeChildren: false });
    } else for (const zib of tops) await putChildrenInPlaceOf(zib, parentOf(zib));

    const leaving = await zibsToRemove(new Set(tops), options);
    const removed = leaving.flatMap(({ zib }) => zib ?? []);
    const idsByNumber = new Map(leaving.map(({ _id, numberId }) => [numberId, _id]));
    const lostLinks = updateReferences ? await keepTextOfRemoved(removed, idsByNumber) : undefined;
    await undoHistory.includingCards(() => cleanUpBeforeRemoval(removed, [...idsByNumber.keys()]));
    await removeFromCollection(first.owner, leaving, new Set(tops), reason, lostLinks);
    const left = parents.filter((parent) => parent.refind({ reactive: false }));
    await keepNewcomers(first, idsByNumber, left[0]);

    const now = currentTimeMs();
    for (const template of new Set(templates)) {
      await template?.update({ [LAST_TIME_TEMPLATE_DESCENDANT_DELETED]: now });
    }
    for (const parent of left) {
      // Its last answer may be gone.
      if (askers.has(parent)) await cardUpkeep().ensureCardsExistForZib(parent);
      if (holders.has(parent)) propertiesChanged.dispatchEvent({ owner: parent.owner, zibId: parent._id });
      const isEmptyPage = pages.has(parent) && parent.hasPowerup(PDFPageNumber) && !parent.hasChildren();
      // Somebody may have written behind its number what the page is about.
      if (isEmptyPage && /^Page \d+$/.test(richTextToString(parent.getText()).trim()))
        await runRemoval([parent], `${reason}${REMOVED_ALONG}`, options);
    }
    if (removed.some((each) => each.getIsSlot())) propertiesChanged.dispatchEvent({ owner: first.owner });
  });
}

/** What somebody put below the removed Zibs while they were on their way out was not meant to go. */
async function keepNewcomers(
  top: ZibObject,
  removedByNumber: ReadonlyMap<number, string>,
  parent: ZibObject | undefined,
): Promise<void> {
  if (isSettledByWorker(top.owner)) return;
  const graph = await top.getTinyGraphAsync();
  for (const [numberId, id] of removedByNumber) {
    const numberIds = graph.childrenZibUnsortedNumberIds(numberId);
    if (numberIds.length === 0) continue;
    const children = await getZibCollection(top.owner).findManyFromNumberIdsAsync(numberIds);
    for (const child of children.filter((each) => each.parent === id)) {
      await child.setParent(parent?.refind({ reactive: false }), undefined, { allowMovePowerup: true });
      // Refused: the parent may have come along below it.
      if (child.parent === id) await child.setParent(undefined, undefined, { allowMovePowerup: true });
    }
  }
}

/** From below, so that no Zib is ever without its parent. */
async function removeFromCollection(
  owner: string,
  leaving: readonly LeavingZib[],
  tops: ReadonlySet<ZibObject>,
  reason: string,
  lostLinks?: Awaited<ReturnType<typeof keepTextOfRemoved>>,
): Promise<void> {
  const collection = getZibCollection(owner);
  await groupsInSlices(leaving.toReversed(), (zibs) => {
    const removals = zibs.map(({ _id, numberId, zib }) => {
      const own = zib && tops.has(zib) ? reason : `${reason}${REMOVED_AS_DESCENDANT}`;
      const links = lostLinks?.get(_id);
      const set = { [DELETION_REASON]: own, ...(links && { [LOST_LINKS]: links }) };
      return { _id, numberId: zib ? undefined : numberId, set };
    });
    return collection.removeMany(removals);
  });
}

async function putChildrenInPlaceOf(zib: ZibObject, parent: ZibObject | undefined): Promise<void> {
  const [first, ...extraFollowingSiblings] = await zib.childrenZibAsync();
  const options = { extraFollowingSiblings, allowMovePowerup: true, allowAttachToPortal: true };
  await first?.setParent(parent, zib.positionAmongSiblings(), options);
}

/** The properties that instances may have filled belong to the tag from now on. */
async function keepSlotsOfTemplate(template: ZibObject, tag: ZibObject | undefined): Promise<void> {
  if (!tag) return;
  for (const slot of await template.slotsOfThisTagAsync()) {
    const isShownApart = slot[FIELD_LOCATION] !== FieldLocation.INLINE;
    if (isShownApart || (await slot.referencedZibIdsAsync()).length > 0) await slot.setParent(tag);
  }
}

async function refuseToRemovePowerup(zib: ZibObject): Promise<void> {
  if (zib.hasPowerup(BuiltInPowerupCode.Document)) await zib.removePowerupByCode(BuiltInPowerupCode.Document);
  else toasts().error(translate("You cannot remove a power-up bullet."));
}

type LoggedOptions = RemoveOptions & { promptRecurseIntoPortals?: boolean };

function confirmLargeRemoval(
  zibs: readonly ZibObject[],
  reason: string,
  below: number,
  options?: LoggedOptions,
): Promise<boolean> {
  logLargeRemoval(zibs, reason, below, options);
  return removalDialogs().confirmLargeRemoval(zibs, below);
}

/** For who asks in other words. */
export function logLargeRemoval(
  zibs: readonly ZibObject[],
  reason: string,
  below: number,
  options: LoggedOptions = {},
): void {
  addPersistedLog("zib_deletion", "large_deletion_confirmation_required", {
    reason: baseRemoveReason(reason),
    descendantCount: below,
    portalTargetCount: options.alsoRemoved?.size ?? 0,
    totalCount: countOfRemoval(zibs, below) + (options.alsoRemoved?.size ?? 0),
    removeChildren: options.removeChildren !== false,
    allowRemovePowerup: !!options.allowRemovePowerup,
    promptRecurseIntoPortals: !!options.promptRecurseIntoPortals,
    isPortal: zibs.some((zib) => zib.isPortal()),
    isEmbeddedSearchPortal: zibs.some((zib) => !!zib[EMBEDDED_SEARCH_ID]),
  });
}
