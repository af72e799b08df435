/*
 * Puts tags on Zibs and takes them off, with membership kept as a flag in the record of the
 * instance. Adding one tag goes through the checks of `mayBeTagged`, stores the flag, and then
 * brings in what the tag gives: card direction, properties, template and autofill. Adding many
 * takes a short way with shared writes if the tag gives nothing else, and otherwise repeats the
 * single way. Removing clears the flag and what hangs on it. Both directions announce
 * `propertiesChanged` last, when their own writes are done.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { groupsInSlices, TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { zibChanges } from "#client/storage/tinygraph/needs.ts";
import { toasts } from "../needs.ts";
import { clearedSlots } from "../powerups/powerup_writing.ts";
import { powerupOnlyProgrammaticTagging } from "../powerups/registry.ts";
import { fieldPath } from "../zib/field_path.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { tableAutofill } from "./needs.ts";

/** Refusals show a message and change nothing: whoever builds on these reads `typeParentsInclude` afterwards. */
export interface TagWriting {
  /**
   * `isProgrammatic` also applies the powerups that users may not apply by hand. `aliasId` is the name of the tag that was
   * used.
   */
  addTypeParent(
    tag: ZibObject | null | undefined,
    isProgrammatic?: boolean,
    aliasId?: string,
    maxTypeChildren?: number,
  ): Promise<void>;
  /** Called on a tag, for many Zibs: the page goes on answering meanwhile. */
  addTypeChildren(zibs: readonly ZibObject[]): Promise<void>;
  /** With `removeProperties`, the Zib also loses its values of the properties that only this tag gives it. */
  removeTypeParent(
    tag: ZibObject | null | undefined,
    force?: boolean,
    clearPowerupSlots?: boolean,
    removeProperties?: boolean,
  ): Promise<void>;
  /**
   * Called on the tag. `removeTypeParent` does not do this by itself, so whoever wants it calls it
   * afterwards.
   */
  removeUsedAsTagPowerupIfNoTypeChildren(): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TagWriting {}
}

/**
 * Powerups count too, as they are type parents like other tags. A Zib with 4999 can take one more,
 * one with 5000 cannot.
 */
const MAX_TAGS = 5000;
/**
 * The default limit of `addTypeParent`, where callers can pass another, and the fixed one of
 * `addTypeChildren`.
 */
const MAX_INSTANCES = 5000;

const {
  DEPRECATED_REPRESENTS_POWERUP_ENUM,
  DEPRECATED_REPRESENTS_POWERUP_SLOT,
  ENABLE_AI_AUTOFILL_FOR_COLUMN,
  GENERATE_CARDS_FOR_COLUMN,
  REPRESENTS_POWERUP,
  TYPE_PARENT_ALIAS_MAP,
  TYPE_PARENT_DICT,
} = ZibFieldKeys;

defineZibMethods<TagWriting>(
  { write: ["addTypeParent", "addTypeChildren", "removeTypeParent", "removeUsedAsTagPowerupIfNoTypeChildren"] },
  {
    async addTypeParent(tag, isProgrammatic = false, aliasId, maxTypeChildren = MAX_INSTANCES) {
      // A tag that is already there ends the call before anything is written, so a new `aliasId`
      // is not stored then either.
      if (!tag || this.typeParentsInclude(tag._id)) return;
      if (!(await mayBeTagged(this, tag, isProgrammatic, maxTypeChildren))) return;
      // Flag and alias go into one update. The flag is addressed by the path of its single entry,
      // while the alias map is written whole and therefore has to carry over the names of the
      // other tags.
      await this.update({
        ...(aliasId && { [TYPE_PARENT_ALIAS_MAP]: { ...this[TYPE_PARENT_ALIAS_MAP], [tag._id]: aliasId } }),
        [fieldPath(TYPE_PARENT_DICT, tag._id, "t")]: true,
      });
      await this.markTemplateInstanceAsChangedAfterCreation();
      await this.setCardDirectionFromTheTypeParent(tag);
      await this.inferSlotsOnCreation(tag);
      // Needs the flag to be stored: it reads the tags of the instance, and the new one must be
      // among them.
      await applyTemplateOf(tag, this);
      if ((await tag.slotsOfThisTagAsync()).some((slot) => slot[ENABLE_AI_AUTOFILL_FOR_COLUMN])) {
        // Not awaited, so tagging ends without waiting for the values, and a failure is logged
        // instead of rejecting the call.
        tableAutofill()
          .start(this)
          .catch((error) => console.error("Failed to trigger table autofill in a tab", error));
      }
      // Sent after the properties and the template, so that listeners find them in place. Values
      // from autofill may still be on their way.
      propertiesChanged.dispatchEvent({ owner: this.owner, zibId: this._id });
    },

    async addTypeChildren(zibs) {
      // Filtered before counting, so that Zibs which already have the tag use up none of the room.
      const untagged = zibs.filter((zib) => !zib.typeParentsInclude(this._id));
      await this.ensureLoadTagChildrenAsync();
      // Counted once: counting takes as long as the tag has instances.
      const room = Math.max(0, MAX_INSTANCES - this.numTypeChildrenZib());
      // With 4990 instances and 20 untagged Zibs, room is 10 and the first ten are taken. The
      // lower bound of 0 matters if the tag is over the limit: with -10, `slice` would take all
      // but the last ten.
      const taken = untagged.slice(0, room);
      if (await isPlain(this)) await groupsInSlices(taken, (group) => addPlainTag(this, group));
      else {
        const slices = new TimeSlices();
        for (const zib of taken) {
          await slices.pause();
          // The room was worked out above, so the infinite limit spares a count for each Zib. The
          // other checks of `mayBeTagged` still apply.
          await zib.addTypeParent(this, false, undefined, Number.POSITIVE_INFINITY);
        }
      }
      // Told once and at the end, after those that fit have their tag.
      if (untagged.length > room) tellThatTagIsFull(MAX_INSTANCES);
    },

    async removeTypeParent(tag, force = false, clearPowerupSlots = true, removeProperties = false) {
      // `force` skips only the question whether the tag may be taken off. Without the tag there is
      // still nothing to do.
      if (!tag || !this.typeParentsInclude(tag._id) || (!force && !mayBeUntagged(this, tag))) return;
      const { [tag._id]: alias, ...aliases } = this[TYPE_PARENT_ALIAS_MAP] ?? {};
      const powerupCode = tag[REPRESENTS_POWERUP];
      // The flag becomes false and the entry stays, which `typeParentIds` reads as not tagged. For
      // a powerup, its cleared slots go into the same update.
      const changes: ChangeSet = {
        [fieldPath(TYPE_PARENT_DICT, tag._id, "t")]: false,
        ...(powerupCode && clearPowerupSlots && clearedSlots(this, powerupCode)),
      };
      // When the last alias goes, the field is unset instead of keeping an empty map.
      if (alias) changes[TYPE_PARENT_ALIAS_MAP] = Object.keys(aliases).length > 0 ? aliases : undefined;
      await this.update(changes);
      await this.markTemplateInstanceAsChangedAfterCreation();
      // Only after the update: as long as the flag is set, the tag counts among those the Zib
      // still has, and none of its properties would be found lost.
      if (removeProperties) await removePropertiesOf(this, tag);
      propertiesChanged.dispatchEvent({ owner: this.owner, zibId: this._id });
    },

    async removeUsedAsTagPowerupIfNoTypeChildren() {
      await this.ensureLoadTagChildrenAsync();
      if (this.numTypeChildrenZib() === 0 && this.hasPowerup(BuiltInPowerupCode.UsedAsTag)) {
        await this.removePowerupByCode(BuiltInPowerupCode.UsedAsTag);
      }
    },
  },
);

/** Whether instances get nothing from it but the tag. What they find for its properties depends on those before them. */
async function isPlain(tag: ZibObject): Promise<boolean> {
  // These questions match the steps of `addTypeParent` that `addPlainTag` leaves out. A new step
  // there that gives instances something needs its question here, or tagging many would skip it.
  if (tag[GENERATE_CARDS_FOR_COLUMN] || (await tag.getAutoApplyTemplateForTag())) return false;
  return (await tag.slotsOfThisTagAsync()).length === 0;
}

async function addPlainTag(tag: ZibObject, zibs: readonly ZibObject[]): Promise<void> {
  const tagged: ZibObject[] = [];
  // Zibs that are refused, for instance because they have too many tags, drop out one by one, and
  // the rest of the group goes on.
  for (const zib of zibs) if (await mayBeTagged(zib, tag, false, Number.POSITIVE_INFINITY)) tagged.push(zib);
  const set = { [fieldPath(TYPE_PARENT_DICT, tag._id, "t")]: true };
  // This way bypasses `addTypeParent` and writes to the collection directly, so the change of each
  // Zib is announced here.
  for (const { _id } of tagged) zibChanges().emitZibChanged(_id);
  await getZibCollection(tag.owner).updateMany(tagged.map(({ _id }) => ({ _id, set })));
  // The closing steps of `addTypeParent`, for each Zib, once the shared write is done.
  for (const zib of tagged) {
    await zib.markTemplateInstanceAsChangedAfterCreation();
    propertiesChanged.dispatchEvent({ owner: zib.owner, zibId: zib._id });
  }
}

async function mayBeTagged(
  zib: ZibObject,
  tag: ZibObject,
  isProgrammatic: boolean,
  maxTypeChildren: number,
): Promise<boolean> {
  // Tags that were taken off do not count, although their entries are still in the record.
  if (zib.typeParentIds().length >= MAX_TAGS) {
    const text =
      "This Zib has hit the maximum of {{maxTypeParents,number}} tags and powerups. Remove one before adding another.";
    toasts().error(translate(text, { maxTypeParents: MAX_TAGS }), { id: "typeParentLimit" });
    return false;
  }
  if (!isProgrammatic && powerupOnlyProgrammaticTagging(tag[REPRESENTS_POWERUP] ?? "")) {
    toasts().warning(translate("You cannot manually apply this Power-Up."));
    return false;
  }
  await tag.ensureLoadTagChildrenAsync();
  // An infinite limit skips the count altogether. Otherwise reaching the limit is enough to
  // refuse: 5000 instances are full at 5000, but not at 100000.
  const isFull = Number.isFinite(maxTypeChildren) && tag.numTypeChildrenZib() >= maxTypeChildren;
  if (isFull) tellThatTagIsFull(maxTypeChildren);
  return !isFull;
}

function tellThatTagIsFull(maxTypeChildren: number): void {
  const text =
    "This tag or powerup has hit the maximum of {{maxTypeChildren,number}} instances. Please remove some instances, or use a different tag or powerup.";
  toasts().error(translate(text, { maxTypeChildren }), { id: "tagApplicationLimit" });
}

function mayBeUntagged(zib: ZibObject, tag: ZibObject): boolean {
  // Keeps the first two parts of the code, so "x.y.z" becomes "x.y" and can be compared with the
  // code of the slot that the tag represents.
  const slotOfValue = zib[DEPRECATED_REPRESENTS_POWERUP_ENUM]?.split(".", 2).join(".");
  if (slotOfValue && slotOfValue === tag[DEPRECATED_REPRESENTS_POWERUP_SLOT]) {
    toasts().error(translate("This is a power-up bullet; you cannot remove this tag."));
    return false;
  }
  // The counterpart of the check on adding. There is no `isProgrammatic` here: code that has to
  // take such a tag off passes `force`.
  if (powerupOnlyProgrammaticTagging(tag[REPRESENTS_POWERUP] ?? "")) {
    toasts().error(translate("You cannot remove this Power-Up tag."));
    return false;
  }
  return true;
}

/**
 * What instances of the tag begin with. A template that the user has chosen before stays, unless it came with a tag that the
 * instance has lost.
 */
async function applyTemplateOf(tag: ZibObject, instance: ZibObject): Promise<void> {
  const template = await tag.getAutoApplyTemplateForTag();
  if (!template?.hasPowerup(BuiltInPowerupCode.TagTemplate)) return;
  const [applied] = await instance.getAppliedTemplatesAsync();
  // Without an applied template the list stays empty, the next check finds nothing, and the
  // template is set.
  const tags = applied ? await instance.allTypeAncestorZibAsync() : [];
  // An applied template stays if it stands directly below a tag that the instance has, be it
  // through other tags. If that tag is gone, the new template takes its place.
  if (tags.some(({ _id }) => _id === applied!.parent)) return;
  await instance.setTemplate(template, true, { dontShowEmptyWarning: true });
}

async function removePropertiesOf(zib: ZibObject, tag: ZibObject): Promise<void> {
  const remaining = new Set((await zib.allTypeAncestorZibAsync()).map(({ _id }) => _id));
  // Tags above the removed one are lost only if no other way leads to them. If a Zib has A and B,
  // and both have C, removing A loses A alone, and the properties of C stay.
  const lost = [tag, ...(await tag.allTypeAncestorZibAsync())].filter(({ _id }) => !remaining.has(_id));
  const slots = new Set((await Promise.all(lost.map((each) => each.slotsOfThisTagAsync()))).flat().map((s) => s._id));
  for (const child of await zib.childrenZibAsync()) {
    // Children that represent no property, or one of a tag that remains, are left alone.
    const slot = await child.getSlotThisRepresentsAsync();
    if (slot && slots.has(slot._id)) await child.remove(RemoveReason.REMOVE_PROPERY_ON_REMOVE_TYPE_PARENT);
  }
}
