/*
 * Copies the Zibs below one Zib to the end of another. It works in two passes: the first collects
 * what is to be copied and gives each a new id, the second creates the copies with the fields that
 * fieldsOfCopy takes over. The map from old to new ids links the passes, so that parents and
 * references among the copied Zibs lead to the copies, while references to anything else stay as
 * they are.
 */
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { type ZibDocument, type ZibField, ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { keysAfter } from "../order_keys.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { TimeSlices } from "../time_slices.ts";
import { createZib, WITH_NEW_ID } from "./new_zib.ts";
import { defineZibMethods, type ZibObject } from "./zib_object.ts";

export interface Duplication {
  /** Copies everything below this Zib to the end of the target. What the copies refer to among themselves, they copy too. */
  duplicateSubtreeFromThisInto(target: ZibObject): Promise<ZibObject>;
}

declare module "./zib_object.ts" {
  interface ZibObject extends Duplication {}
}

const {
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
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

/** Fields whose names of entries are ids of Zibs. */
const mapsByZib: string[] = [
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  TYPE_PARENT_DICT,
];
/** They say which Zib this is, not what it is like. */
const identity: string[] = [CREATED_AT, PARENT_FRACTIONAL_INDEX, REPRESENTS_POWERUP];
/**
 * Follows the schema: a new field that is marked for direct import is copied without a change
 * here, unless it belongs to the identity.
 */
const copiedFields = (Object.values(ZibFieldSchema) as ZibField[])
  .filter(({ importConfig, key }) => importConfig?.directlyImport && !identity.includes(key))
  .map(({ key }) => key);

type MapId = (id: string) => string;

/** What a copy of the Zib has in common with it. `mapId` says what a reference to one Zib is in the copy. */
export function fieldsOfCopy(zib: ZibObject, mapId: MapId = (id) => id): Partial<ZibDocument> {
  const source: Record<string, any> = zib;
  const copy: Record<string, any> = {};
  // Cloned deeply because the loops below change slots and drawing items in place, which would
  // otherwise reach the source.
  for (const key of copiedFields) if (source[key] !== undefined) copy[key] = structuredClone(source[key]);
  for (const key of mapsByZib) {
    if (source[key]) copy[key] = mapKeys(structuredClone(source[key]), mapId);
  }
  copy[KEY] = RichTextStore.remapZibIds(zib.key ?? [], mapId);
  if (zib.value) copy[VALUE] = RichTextStore.remapZibIds(zib.value, mapId);
  for (const entry of Object.values(copy[POWERUP_SLOTS] ?? {}) as { v?: any }[]) {
    if (entry.v?.v) entry.v.v = RichTextStore.remapZibIds(entry.v.v, mapId);
  }
  for (const { i: item } of Object.values(copy[DRAWING] ?? {}) as { i?: DrawingItem | null }[]) {
    if (item?.zibId) item.zibId = mapId(item.zibId as string);
    if (item?.text) item.text = RichTextStore.remapZibIds(item.text, mapId);
  }
  return copy;
}

defineZibMethods<Duplication>(
  { write: ["duplicateSubtreeFromThisInto"] },
  {
    async duplicateSubtreeFromThisInto(target) {
      // The target may stand inside what is copied: nothing is written before all of it is known.
      const sources: { zib: ZibObject; parentId: string }[] = [];
      // The root is not copied; the target takes its place. A reference to the root thus becomes
      // one to the target, and the root's children get the target as parent.
      const copyIds = new Map([[this._id, target._id]]);
      const collect = async (parent: ZibObject) => {
        for (const zib of await parent.childrenZibAsync()) {
          const isInstanceOfTag = zib.isTaggedWithParent();
          // What is skipped here is skipped with everything below it. The test on known ids also
          // keeps a Zib that is reached twice from being copied twice.
          if (copyIds.has(zib._id) || zib[EMBEDDED_SEARCH_ID] || isInstanceOfTag) continue;
          // The id must be known before the descent, as the children look up their parent's copy
          // in the map. Parents also precede their children in `sources` and are created first.
          copyIds.set(zib._id, generateId());
          sources.push({ zib, parentId: copyIds.get(parent._id)! });
          await collect(zib);
        }
      };
      await collect(this);

      // Used only once the map is complete, so a Zib may also refer to one that is copied after
      // it.
      const mapId = (id: string) => copyIds.get(id) ?? id;
      const ofTarget = sources.filter(({ parentId }) => parentId === target._id);
      const keys = keysAfter(target.getChildrenWithFractionalIndices().at(-1)?.f, ofTarget.length);
      const slices = new TimeSlices();
      for (const source of sources) {
        await slices.pause();
        const { zib, parentId } = source;
        const atTarget = ofTarget.indexOf(source);
        const fields = {
          ...fieldsOfCopy(zib, mapId),
          _id: copyIds.get(zib._id)!,
          [PARENT]: parentId,
          [PARENT_FRACTIONAL_INDEX]: keys[atTarget] ?? zib.getDirectFractionalIndex(),
        };
        await createZib(target.owner, fields, WITH_NEW_ID);
      }
      return target;
    },
  },
);

const mapKeys = (map: Record<string, unknown>, mapId: MapId) =>
  Object.fromEntries(Object.entries(map).map(([id, entry]) => [mapId(id), entry]));
