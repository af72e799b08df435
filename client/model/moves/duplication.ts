import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { type ZibDocument, type ZibField, ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { keysAfter } from "../order_keys.ts";
import { isStoredSlotKeyOfPowerup } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createZib, rescueFromRemoved, WITH_NEW_ID } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

interface DuplicationOptions {
  /** Nothing below a Zib that passes is copied. */
  dontAddChildren?(source: ZibObject): boolean;
  mutateNewZib?(copy: ZibObject, source: ZibObject): unknown;
  /** The notes below a tag that have it. Without this only the rows of a simple table are copied. */
  instances?: "copied" | "leftOut";
  /** The copies of what was copied before, by the ids of the originals. Those that are made now are added. */
  copyIds?: Map<string, string>;
}

export interface Duplication {
  /** Copies everything below this Zib to the end of the target. What the copies refer to among themselves, they copy too. */
  duplicateSubtreeFromThisInto(target: ZibObject, options?: DuplicationOptions): Promise<ZibObject>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Duplication {}
}

const { DailyDocument } = BuiltInPowerupCode;
const {
  APPLIED_POWERUPS,
  CREATED_AT,
  DRAWING,
  EMBEDDED_SEARCH_ID,
  KEY,
  PARENT,
  PARENT_FRACTIONAL_INDEX,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  POWERUP_SLOTS,
  REPRESENTS_POWERUP,
  TABLE_COLUMN_ORDER,
  TABLE_SORT,
  TABLE_WIDTH,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

/** Fields whose names of entries are ids of Zibs. */
const mapsByZib: string[] = [
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  TABLE_COLUMN_ORDER,
  TABLE_WIDTH,
  TYPE_PARENT_DICT,
];
/** They say which Zib this is, not what it is like. */
const identity: string[] = [CREATED_AT, PARENT_FRACTIONAL_INDEX, REPRESENTS_POWERUP];
const copiedFields = (Object.values(ZibFieldSchema) as ZibField[])
  .filter(({ importConfig, key }) => importConfig?.directlyImport && !identity.includes(key))
  .map(({ key }) => key);

type MapId = (id: string) => string;

/** What a copy of the Zib has in common with it. `mapId` says what a reference to one Zib is in the copy. */
export function fieldsOfCopy(zib: ZibObject, mapId: MapId = (id) => id): Partial<ZibDocument> {
  const source: Record<string, any> = zib;
  const copy: Record<string, any> = {};
  for (const key of copiedFields) if (source[key] !== undefined) copy[key] = structuredClone(source[key]);
  for (const key of mapsByZib) {
    if (source[key]) copy[key] = mapKeys(structuredClone(source[key]), mapId);
  }
  copy[KEY] = RichTextStore.remapZibIds(zib.key ?? [], mapId);
  if (zib.value) copy[VALUE] = RichTextStore.remapZibIds(zib.value, mapId);
  if (zib[TABLE_SORT]) copy[TABLE_SORT] = zib[TABLE_SORT].map((rule) => ({ ...rule, zibId: mapId(rule.zibId) }));
  for (const entry of Object.values(copy[POWERUP_SLOTS] ?? {}) as { v?: any }[]) {
    if (entry.v?.v) entry.v.v = RichTextStore.remapZibIds(entry.v.v, mapId);
  }
  // A day has one page. Another one would be joined with it.
  delete copy[APPLIED_POWERUPS]?.[DailyDocument];
  for (const key of Object.keys(copy[POWERUP_SLOTS] ?? {}))
    if (isStoredSlotKeyOfPowerup(DailyDocument, key)) delete copy[POWERUP_SLOTS][key];
  for (const { i: item } of Object.values(copy[DRAWING] ?? {}) as { i?: DrawingItem | null }[]) {
    if (item?.zibId) item.zibId = mapId(item.zibId as string);
    if (item?.text) item.text = RichTextStore.remapZibIds(item.text, mapId);
    const cover = item?.occlusionCard;
    if (cover?.linkedZibId) cover.linkedZibId = mapId(cover.linkedZibId);
  }
  return copy;
}

defineZibMethods<Duplication>(
  { write: ["duplicateSubtreeFromThisInto"] },
  {
    async duplicateSubtreeFromThisInto(target, options) {
      await copySubtree(this, target, options);
      return target;
    },
  },
);

/** Answers what an id of the original is in the copy, where the target stands for the root. */
export async function copySubtree(
  root: ZibObject,
  target: ZibObject,
  { dontAddChildren, instances, mutateNewZib, copyIds = new Map() }: DuplicationOptions = {},
): Promise<MapId> {
  // The target may stand inside what is copied: nothing is written before all of it is known.
  const sources: ZibObject[] = [];
  copyIds.set(root._id, target._id);
  const collect = async (parent: ZibObject) => {
    if (dontAddChildren?.(parent)) return;
    for (const zib of await parent.childrenZibAsync()) {
      // The instances of a tag are no part of it, but the rows of a simple table are.
      const areCopied = instances ? instances === "copied" : parent.isSimpleTableTag();
      if (copyIds.has(zib._id) || zib[EMBEDDED_SEARCH_ID] || (zib.isTaggedWithParent() && !areCopied)) continue;
      copyIds.set(zib._id, generateId());
      sources.push(zib);
      await collect(zib);
    }
  };
  await collect(root);

  const mapId = (id: string) => copyIds.get(id) ?? id;
  const tops = sources.filter(({ parent }) => parent === root._id);
  const keys = keysAfter(target.getChildrenWithFractionalIndices().at(-1)?.f, tops.length);
  const keysByTop = new Map(tops.map((zib, i) => [zib, keys[i]]));
  const copies = sources.map((zib) => ({
    ...fieldsOfCopy(zib, mapId),
    _id: mapId(zib._id),
    [PARENT]: mapId(zib.parent!),
    [PARENT_FRACTIONAL_INDEX]: keysByTop.get(zib) ?? zib.getDirectFractionalIndex(),
  }));
  const slices = new TimeSlices();
  const made = new Map([[target._id, target]]);
  for (const [i, fields] of copies.entries()) {
    await slices.pause();
    const copy = await createZib(target.owner, fields, WITH_NEW_ID);
    made.set(copy._id, copy);
    await rescueFromRemoved(made.get(fields[PARENT])!, [copy]);
    await mutateNewZib?.(copy, sources[i]!);
  }
  return mapId;
}

const mapKeys = (map: Record<string, unknown>, mapId: MapId) =>
  Object.fromEntries(Object.entries(map).map(([id, entry]) => [mapId(id), entry]));
