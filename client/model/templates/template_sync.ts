/*
 * Brings the copies that an instance holds of a template's items into line with the template. A
 * sync has two passes. On applying, the plan pairs each item with its copy, and missing copies are
 * made, unchanged ones updated and all put in order; then a walk through the instance removes
 * copies whose source is not among the kept ids. Taking a template off is the second pass alone,
 * with nothing kept. Both passes spare a copy that is marked as changed, and a set of instance ids
 * keeps two syncs of one instance from overlapping.
 */
import { dequal } from "dequal";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { type ZibDocument, type ZibField, ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { fieldsOfCopy } from "../moves/duplication.ts";
import { keysForOrder } from "../order_keys.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib, WITH_NEW_ID } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { fieldsForCopy, isChangedTable, type PlannedItem, planTemplate, type TemplatePlan } from "./template_plan.ts";

interface SyncOptions {
  /** Properties begin with the values that they have in the template. */
  copyValues?: boolean;
}

/** Keeping the copies of a template's items in line with it. What the user has changed or added stays. */
export interface TemplateSync {
  /**
   * Syncs without touching the list of applied templates, which `setTemplate` looks after.
   */
  cloneTemplate(template: ZibObject, options?: SyncOptions): Promise<void>;
  /** Without `isApplied`, takes the copies away again. */
  updateThisInstanceToMatchTemplate(template: ZibObject, isApplied: boolean, options?: SyncOptions): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TemplateSync {}
}

const {
  ALIASES,
  DISABLE_FORWARD_CARD,
  DISABLED_CLOZE_IDS,
  EMBEDDED_SEARCH_ID,
  ENABLE_BACK_SR,
  FORGET,
  HIDDEN_EXPLICTLY_INCLUDED_STATE,
  IS_COLLAPSED,
  LAST_TIME_TEMPLATE_CLONED,
  PARENT_FRACTIONAL_INDEX,
  PORTAL_EXPANDED_ZIB,
  QUEUE_IS_EXPANDED_RAW,
  TABLE_SORT,
  TABLE_WIDTH,
  TEMPLATE_ITEM_CHANGED_AFTER_CREATION,
  TEMPLATE_SOURCE_ID,
} = ZibFieldKeys;

/**
 * Instances with a sync under way, by id. Different instances can be synced side by side.
 */
const beingSynced = new Set<string>();

defineZibMethods<TemplateSync>(
  { write: ["updateThisInstanceToMatchTemplate"] },
  {
    cloneTemplate(template, options) {
      return this.updateThisInstanceToMatchTemplate(template, true, options);
    },
    async updateThisInstanceToMatchTemplate(template, isApplied, { copyValues } = {}) {
      // A second call for the same instance resolves at once: it neither waits for the running
      // sync nor queues another.
      if (beingSynced.has(this._id)) return;
      beingSynced.add(this._id);
      try {
        await this.update({ [LAST_TIME_TEMPLATE_CLONED]: currentTimeMs() });
        // The plan is complete before the first write, so a reference can lead to a copy that is
        // yet to be made.
        if (isApplied) await bringIntoLine(this, await planTemplate(template, this), copyValues);
        // Copies of any other template are missing from this set too, so applying one template
        // clears away the unchanged copies of another.
        const kept = new Set(isApplied ? await template.allDescendantIdsAsync() : []);
        await removeObsoleteCopies(this, this, kept);
      } finally {
        // Also after a failure. An id left behind would make each later sync of this instance
        // return without doing anything.
        beingSynced.delete(this._id);
      }
    },
  },
);

async function bringIntoLine(instance: ZibObject, plan: TemplatePlan, copyValues?: boolean): Promise<void> {
  const copies: ZibObject[] = [];
  // Nothing is written into a table of the user's, but its place still counts for the order below.
  const items = plan.items.filter(({ isOfUser }) => !isOfUser);
  for (const planned of items) {
    const { copy, isProperty } = planned;
    if (!copy) {
      // The user may have removed it meanwhile.
      const parent = await getZibCollection(instance.owner).findOneAsync(planned.copyParentId);
      // Parents come first in the plan, so a new parent exists by now. If it is gone, the copies
      // still to be made below it find no parent either and are left out as well.
      if (parent) copies.push(await createCopy(planned, plan, parent, copyValues));
    } else if (!isProperty && !copy[TEMPLATE_ITEM_CHANGED_AFTER_CREATION]) {
      // The value of a property is not updated once it exists, so `copyValues` matters only when a
      // copy is created.
      await copy.update(changesTo(copy, fieldsForCopy(planned, plan)));
    }
  }
  // A table of the user's stands among the others.
  for (const parentId of new Set(items.map(({ copyParentId }) => copyParentId))) {
    const inOrder = plan.items.filter(({ copyParentId }) => copyParentId === parentId).map(({ copyId }) => copyId);
    await orderCopies(await getZibCollection(instance.owner).findOneAsync(parentId), inOrder);
  }
  // Only for copies made in this sync, once all of them exist and stand in order.
  for (const copy of copies) await cardUpkeep().ensureCardsExistForZib(copy);
}

async function createCopy(
  planned: PlannedItem,
  plan: TemplatePlan,
  parent: ZibObject,
  copyValues: boolean | undefined,
): Promise<ZibObject> {
  const { copyId, isProperty, item } = planned;
  // The id comes from the plan, because references in other copies already use it.
  const fields = { ...fieldsForCopy(planned, plan, copyValues), _id: copyId };
  const create = () => createChildZib(parent, fields, undefined, WITH_NEW_ID);
  // Values are looked up or made by the id of their property, with the creation handed over as a
  // callback.
  return isProperty ? parent.getOrCreateSlotChildAsync(item._id, create) : create();
}

/** How the user looks at a copy and practises it is no matter of the template. */
const ofTheCopy: ReadonlySet<string> = new Set([
  ALIASES,
  DISABLE_FORWARD_CARD,
  DISABLED_CLOZE_IDS,
  ENABLE_BACK_SR,
  FORGET,
  HIDDEN_EXPLICTLY_INCLUDED_STATE,
  IS_COLLAPSED,
  PORTAL_EXPANDED_ZIB,
  QUEUE_IS_EXPANDED_RAW,
  TABLE_SORT,
  TABLE_WIDTH,
  TEMPLATE_SOURCE_ID,
]);
const maps: ReadonlySet<string> = new Set(
  (Object.values(ZibFieldSchema) as ZibField[]).filter(({ isNested }) => isNested).map(({ key }) => key),
);

function changesTo(copy: ZibObject, wanted: Partial<ZibDocument>): ChangeSet {
  const current = fieldsOfCopy(copy);
  const changes: ChangeSet = {};
  // Fields of both sides: one that only the copy has is set to undefined, which is how something
  // taken out of the item leaves the copy.
  for (const field of new Set([...Object.keys(current), ...Object.keys(wanted)])) {
    if (ofTheCopy.has(field)) continue;
    // Nested fields are compared entry by entry. In the others null counts as missing, so the two
    // make no change.
    if (maps.has(field)) Object.assign(changes, entryChanges(field, current[field], wanted[field]));
    else if (!dequal(current[field] ?? undefined, wanted[field] ?? undefined)) changes[field] = wanted[field];
  }
  return changes;
}

/**
 * By entry, then by name within it, as in `{ tag: { t: true } }`.
 */
type Entries = Record<string, Record<string, unknown>>;

/** Other devices only learn of what is written: a tag or powerup that goes is written as false. */
function entryChanges(field: string, current: Entries = {}, wanted: Entries = {}): ChangeSet {
  const changes: ChangeSet = {};
  for (const entry of new Set([...Object.keys(current), ...Object.keys(wanted)])) {
    // A difference in ",u" alone is no change.
    const names = Object.keys({ ...current[entry], ...wanted[entry] }).filter((name) => name !== ",u");
    for (const name of names) {
      const [before, after] = [current[entry]?.[name], wanted[entry]?.[name]];
      // A switch that was written as false equals a missing one. Otherwise each sync would write
      // the same false again.
      if (dequal(before, after) || (before === false && after === undefined)) continue;
      const isSwitch = typeof before === "boolean";
      // If the copy has `{ tag: { t: true } }` and the item has no such entry, the path of `t` is
      // set to false. A value that is no boolean is set to undefined.
      changes[fieldPath(field as typeof IS_COLLAPSED, entry, name)] = after ?? (isSwitch ? false : undefined);
    }
  }
  return changes;
}

/** The copies stand as their items do. A line that the user has added stays behind the copy that it followed. */
async function orderCopies(parent: ZibObject | undefined, copyIds: readonly string[]): Promise<void> {
  const children = (await parent?.childrenZibAsync()) ?? [];
  // Each copy with the lines that follow it; under undefined, the lines before the first copy.
  // With children x A y B and the wanted order B A, the groups are [x], [A y] and [B], which gives
  // x B A y.
  const behind = new Map<string | undefined, ZibObject[]>([[undefined, []]]);
  let leader: string | undefined;
  for (const child of children) {
    if (child.getTemplateSourceId()) {
      leader = child._id;
      behind.set(leader, [child]);
    } else behind.get(leader)!.push(child);
  }
  const first = [undefined, ...copyIds].flatMap((id) => behind.get(id) ?? []);
  // Copies that are not in the plan, such as changed ones of a former template, go to the end
  // together with the lines behind them.
  const order = [...first, ...children.filter((child) => !first.includes(child))];
  const byId = new Map(order.map((zib) => [zib._id, zib]));
  for (const [id, key] of keysForOrder(order.map((zib) => ({ i: zib._id, f: zib.getDirectFractionalIndex() })))) {
    await byId.get(id)!.update({ [PARENT_FRACTIONAL_INDEX]: key });
  }
}

/** From below. What is left in an obsolete copy by then is the user's, and takes its place. */
async function removeObsoleteCopies(
  zib: ZibObject,
  instance: ZibObject,
  keptSources: ReadonlySet<string>,
): Promise<void> {
  if (zib[EMBEDDED_SEARCH_ID]) return;
  // A Zib with templates of its own is left to them, with all that is below it. The instance has
  // some itself, so it must be exempt.
  if (zib !== instance && (await zib.getAppliedTemplatesAsync()).length > 0) return;
  const source = zib[TEMPLATE_SOURCE_ID];
  if (source && zib.isTableView()) {
    // A table that somebody has changed stays whole. An unchanged one goes whole if its item is
    // gone; otherwise the walk goes on into it, for single rows or columns that are obsolete.
    if (await isChangedTable(zib)) return;
    if (!keptSources.has(source)) {
      await zib.remove(RemoveReason.DELETED_FROM_TEMPLATE, { skipLargeDeletionConfirmation: true });
      return;
    }
  }
  for (const child of await zib.childrenZibAsync()) await removeObsoleteCopies(child, instance, keptSources);
  // Reads the field itself, not `getTemplateSourceId()`: a value that the user gave a property has
  // no source there and stays.
  const isObsolete = !!source && !zib[TEMPLATE_ITEM_CHANGED_AFTER_CREATION] && !keptSources.has(source);
  if (zib === instance || !isObsolete) return;
  const ofUser = async () => (await zib.childrenZibAsync()).filter((child) => !child[EMBEDDED_SEARCH_ID]);
  const left = await ofUser();
  // Nothing above them says so any longer.
  if (zib.getDirectlyHasPrivatePowerup()) for (const line of left) await line.setIsPrivate(true);
  const [first, ...extraFollowingSiblings] = left;
  // Right behind the obsolete copy: if that stands at 2, the first line goes to 3 and the others
  // along with it. With nothing left, no move is made.
  await first?.setParent(await zib.parentZibAsync(), (zib.positionAmongSiblings() ?? 0) + 1, {
    extraFollowingSiblings,
  });
  // A move may have been refused.
  if ((await ofUser()).length === 0) await zib.remove(RemoveReason.DELETED_FROM_TEMPLATE);
}
