import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { PortalHiddenState } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { toasts } from "../needs.ts";
import { keepCopiedDrawings } from "../payloads/copied_drawings.ts";
import { joinCellsOfRows } from "../tables/twin_cells.ts";
import { takeOverReminders } from "../todos/todo_reminders.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { zibsMerged } from "../zib/zib_events.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { mergeSteps } from "./merge_history.ts";
import { childrenCannotMove, type MergeOptions, type MergePlan, planMerge } from "./merge_plan.ts";
import { moveReferences } from "./moved_references.ts";
import {
  cardSettingsOf,
  keepsCard,
  moveFields,
  movePictures,
  movePlaces,
  movePowerups,
  moveTags,
} from "./moved_relations.ts";

/**
 * Uniting Zibs. The one that the method is called on survives and takes over what hangs on the others: children, powerups,
 * tags, references, places in portals and cards. Everything is checked and asked before the first write.
 */
export interface Merging {
  /** Answers whether it happened. The user may have been asked, and have given up. */
  mergeAll(others: readonly ZibObject[], options?: MergeOptions): Promise<boolean>;
  merge(other: ZibObject, options?: MergeOptions): Promise<boolean>;
  /**
   * The text of the other one becomes an alias, which references to it go on showing. Answers the portal to the survivor
   * that takes its place, and shows the children that the outline `portalId` showed. A document leaves none, and neither
   * does a line beside the survivor.
   */
  mergeAndSetAlias(other: ZibObject, options?: MergeOptions & { portalId?: string }): Promise<ZibObject | undefined>;
  /** Portals to the one concept that is left take the place of each. */
  mergeWithConceptsWithMatchingKey(concepts?: ZibObject[], options?: MergeOptions): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Merging {}
}

const { ALIASES, KEY, MERGE_HISTORY, VALUE } = ZibFieldKeys;
const { Document, MultiLineCard } = BuiltInPowerupCode;

defineZibMethods<Merging>(
  {},
  {
    async mergeAll(others, options = {}) {
      const plan = await planMerge(this, others, options);
      if (!plan) return false;
      await runMerge(plan);
      return true;
    },
    merge(other, options) {
      return this.mergeAll([other], options);
    },
    async mergeWithConceptsWithMatchingKey(concepts, options = {}) {
      const plan = await planMerge(this, concepts ?? (await this.conceptsWithMatchingKey()), options);
      if (!plan) return false;
      await writeGuarantee(`mergeConcepts.${this._id}`, async () => {
        for (const concept of [this, ...plan.merged]) await concept.replaceInPlaceWithPortal();
        await this.setParent(undefined);
        await runMerge(plan, { keepsPlace: true });
      });
      return true;
    },
    async mergeAndSetAlias(other, { portalId, ...options } = {}) {
      const plan = await planMerge(this, [other], options);
      if (!plan) return undefined;
      return writeGuarantee(`mergeAndSetAlias.${this._id}`, async () => {
        const alias = await this.getOrCreateAliasWithText(other.key ?? []);
        const shown = portalId ? await other.portalContext(portalId).visibleChildrenZibAsync() : [];
        const isLine = !other.hasPowerup(Document) && other.parent !== this._id && other.parent !== this.parent;
        const place = isLine ? await other.parentZibAsync() : undefined;
        const portal = await place?.makeVisibleInDocumentOrCreatePortal(other._id, this, 1, { forceAddPortal: true });
        await runMerge(plan, { aliasId: alias?.aliasId, name: other.key ?? [], keepsPlace: !!portal });
        if (portal && shown.length > 0) await showOnly(shown, this, portal);
        return portal;
      });
    },
  },
);

interface MergeDetails {
  /** What references to the merged Zibs show. */
  aliasId?: string;
  /** What the merged Zib was called, if that becomes an alias. */
  name?: RichText;
  /** The survivor stays where it is, also at the top level. */
  keepsPlace?: boolean;
}

function runMerge(plan: MergePlan, { aliasId, name, keepsPlace }: MergeDetails = {}): Promise<void> {
  const { survivor, merged, allowMergingPowerups } = plan;
  return writeGuarantee(`merge.${survivor._id}.${merged.length}`, async () => {
    const now = currentTimeMs();
    const entries = merged.map((zib) => [fieldPath(MERGE_HISTORY, zib._id, "m"), { d: now }]);
    const aliases = [survivor, ...merged].flatMap((zib) => zib.getAliases());
    const cardSettings = cardSettingsOf(plan);
    const hasPrivateNotes = merged.some((zib) => zib.getHasAncestorWithPrivatePowerup());
    await survivor.update({ ...Object.fromEntries(entries), ...(aliases.length > 0 && { [ALIASES]: aliases }) });

    const home = survivor.parent || keepsPlace ? undefined : await homeAmong(plan);
    if (home) await survivor.setParent(home, undefined, { allowMovePowerup: allowMergingPowerups });

    const answer = await keepValue(plan);
    for (const zib of merged) {
      await joinCellsOfRows(survivor, zib);
      await moveChildren(zib, survivor, allowMergingPowerups);
    }
    await movePowerups(survivor, merged);
    await takeOverReminders(survivor, merged);
    await movePictures(survivor, merged, name);
    await moveFields(plan, cardSettings);
    await moveReferences(survivor, merged, aliasId);
    await moveTags(survivor, merged);
    await movePlaces(survivor, merged);
    if (hasPrivateNotes && !survivor.getHasAncestorWithPrivatePowerup()) await survivor.setIsPrivate(true);
    await undoHistory.includingCards(async () => {
      for (const step of mergeSteps) await step(survivor, merged, keepsCard(plan));
    });
    if (answer) {
      await keepCopiedDrawings(answer);
      await cardUpkeep().moveCards(survivor, answer);
    }

    const options = { allowRemovePowerup: allowMergingPowerups, removeChildren: false, updateReferences: false };
    const mergedIds: string[] = [];
    for (const zib of merged) {
      // A move can be refused, and somebody may have written below it meanwhile.
      if ((await zib.childrenZibAsync()).length > 0) toasts().warning(childrenCannotMove(zib));
      else if (await zib.remove(RemoveReason.MERGE_MERGED, options)) mergedIds.push(zib._id);
    }
    zibsMerged.dispatchEvent({ owner: survivor.owner, survivorId: survivor._id, mergedIds });
  });
}

/** Where a survivor from the top level goes: to the first of the others that stands below something that stays. */
async function homeAmong({ survivor, merged }: MergePlan): Promise<ZibObject | undefined> {
  for (const zib of merged) {
    const above = (await zib.getAncestorsAsync()).slice(0, -1);
    const isOutside = !above.some((each) => each === survivor || merged.includes(each));
    if (above.length > 0 && isOutside) return above.at(-1);
  }
  return undefined;
}

async function moveChildren(from: ZibObject, to: ZibObject, allowMovePowerup: boolean): Promise<void> {
  const [first, ...extraFollowingSiblings] = await from.childrenZibAsync();
  await first?.setParent(to, undefined, { extraFollowingSiblings, allowMovePowerup });
}

async function showOnly(children: readonly ZibObject[], parent: ZibObject, portal: ZibObject): Promise<void> {
  for (const child of children.filter((each) => each.parent === parent._id)) {
    await child.portalContext(portal._id).setHiddenExplicitlyIncludedState(PortalHiddenState.EXPLICITLY_INCLUDED);
  }
  await parent.portalContext(portal._id).setIsCollapsed(false);
}

/** A line with card items has its value among them. Answers that one. */
async function keepValue({ survivor, merged, valueSource }: MergePlan): Promise<ZibObject | undefined> {
  const value = valueSource.value;
  const hasCardItems = [survivor, ...merged].some((zib) => zib.anyChildHasPowerup(MultiLineCard));
  if (hasCardItems && value?.length) {
    const item = await createChildZib(survivor, { [KEY]: value }, 0);
    await item.addPowerupByCode(MultiLineCard);
    await survivor.update({ [VALUE]: undefined });
    return item;
  }
  if (valueSource !== survivor) await survivor.update({ [VALUE]: value });
  return undefined;
}
