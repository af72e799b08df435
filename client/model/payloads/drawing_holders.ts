/*
 * Gathers the items of a canvas from the document and its holder children, and trashes, replaces
 * or clears them there. Reads of the whole canvas go through `holdersOf` and then the items of
 * each holder. Writes collect changes by item path and reach a holder in one update, or not at all
 * when nothing differs. An item goes in two steps: `deletedAt` marks it as trash, and a later null
 * empties its place.
 */
import { dequal } from "dequal/lite";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { fieldPath } from "../zib/field_path.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { type ExtraDrawingInfo, itemOf } from "./drawing_items.ts";

export interface DrawingSaveOptions {
  /** What is left out does not go to the trash, but for good. */
  setToNullInsteadOfGraveyardTimestamp?: boolean;
}

/** All items of a canvas, on the document itself and on its holders. */
export interface DrawingHolders {
  getDrawingItemChildrenZibs(): Promise<ZibObject[]>;
  getAllAliveDrawingItems(): Promise<DrawingItem[]>;
  /**
   * An id may come twice, or also be alive on another holder: copies are not merged here.
   */
  getAllDeletedDrawingItems(): Promise<DrawingItem[]>;
  /** Makes these the items of this holder. Others go to the trash, or for good. */
  _innerSetDrawingItemsDirectly(items: readonly DrawingItem[], options?: DrawingSaveOptions): Promise<void>;
  clearDrawingTrash(): Promise<void>;
  /** Once more lies in the trash than on the canvas, what has been there for a month goes: each opening would load it. */
  clearOldDrawingTrash(): Promise<void>;
  setExtraDrawingInfo(info: ExtraDrawingInfo): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DrawingHolders {}
}

const MONTH_MS = 30 * ONE_DAY_MS;
const { DRAWING, EXTRA_DRAWING_INFO } = ZibFieldKeys;
const { DrawingItems: DrawingItemsPowerup } = BuiltInPowerupCode;
/**
 * `itemIdsIn` reads the id from between the dots, so it must stay the second part.
 */
export const pathOfDrawingItem = (itemId: string) => fieldPath(DRAWING, itemId, "i");

defineZibMethods<DrawingHolders>(
  { write: ["_innerSetDrawingItemsDirectly", "clearDrawingTrash"] },
  {
    async getDrawingItemChildrenZibs() {
      return (await this.childrenZibAsync()).filter((child) => child.hasPowerup(DrawingItemsPowerup));
    },
    async getAllAliveDrawingItems() {
      // A trashed copy never hides a live one. Of live copies at 500 and 700 the one at 700 stays,
      // whichever comes first; at equal times the earlier holder wins.
      const byId = new Map<string, DrawingItem>();
      for (const item of await allItems(this)) {
        // Older canvases hold some items twice.
        const isOlder = (item.updatedAt ?? 0) <= (byId.get(item._id)?.updatedAt ?? -1);
        if (!item.deletedAt && !isOlder) byId.set(item._id, item);
      }
      return [...byId.values()];
    },
    async getAllDeletedDrawingItems() {
      return (await allItems(this)).filter((item) => item.deletedAt);
    },
    async _innerSetDrawingItemsDirectly(items, { setToNullInsteadOfGraveyardTimestamp } = {}) {
      const changes: ChangeSet = {};
      const kept = new Set(items.map(({ _id }) => _id));
      // What is in the trash already keeps its first `deletedAt`, so its month does not start
      // anew. It stays there even when the others go for good.
      for (const [id, { i: item }] of Object.entries(this[DRAWING] ?? {})) {
        if (kept.has(id) || !item || item.deletedAt) continue;
        changes[pathOfDrawingItem(id)] = setToNullInsteadOfGraveyardTimestamp
          ? null
          : { ...item, deletedAt: currentTimeMs() };
      }
      for (const item of items) {
        const entry = this[DRAWING]?.[item._id];
        // Readers get items with `updatedAt` filled in from their place. The second comparison
        // lets such an item come back unchanged without a write.
        if (!dequal(entry?.i, item) && !dequal(itemOf(entry), item)) changes[pathOfDrawingItem(item._id)] = item;
      }
      if (Object.keys(changes).length === 0) return;
      await this.update(changes);
      await this.markTemplateInstanceAsChangedAfterCreation();
    },
    async clearDrawingTrash() {
      await clearTrash(await holdersOf(this), currentTimeMs());
    },
    async clearOldDrawingTrash() {
      const holders = await holdersOf(this);
      const items = holders.flatMap((holder) => holder.getDirectlyStoredDrawingItems());
      const deleted = items.filter((item) => item.deletedAt);
      // Of 10 items, 5 in the trash end it here, and 6 go on.
      if (deleted.length <= items.length - deleted.length) return;
      const lastMonth = currentTimeMs() - MONTH_MS;
      if (!deleted.some((item) => item.deletedAt! < lastMonth)) return;
      // Only the clearing needs the guarantee; an opening with nothing to clear ends before it.
      await writeGuarantee("clearOldDrawingTrash", () => clearTrash(holders, lastMonth));
    },
    async setExtraDrawingInfo(info) {
      if (!dequal(this[EXTRA_DRAWING_INFO], info)) await this.update({ [EXTRA_DRAWING_INFO]: info });
    },
  },
);

/**
 * The document comes first, and the order counts: `writeDrawingItems` puts new items on the last
 * holder.
 */
export const holdersOf = async (document: ZibObject) => [document, ...(await document.getDrawingItemChildrenZibs())];

async function clearTrash(holders: readonly ZibObject[], deletedUntil: number): Promise<void> {
  for (const holder of holders) {
    // Emptied places are not among these items, so they are not written again.
    const deleted = holder
      .getDirectlyStoredDrawingItems()
      .filter(({ deletedAt }) => deletedAt && deletedAt <= deletedUntil);
    if (deleted.length === 0) continue;
    const changes = Object.fromEntries(deleted.map(({ _id }) => [pathOfDrawingItem(_id), null]));
    // An undo step would bring the trash back.
    await holder.update(changes, { dontAddToUndoRedo: true });
  }
}

async function allItems(document: ZibObject): Promise<DrawingItem[]> {
  return (await holdersOf(document)).flatMap((holder) => holder.getDirectlyStoredDrawingItems());
}
