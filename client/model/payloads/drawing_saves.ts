import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { ownsLocalStore } from "#client/storage/locks/storage_mode.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { type DrawingSaveOptions, holdersOf } from "./drawing_items.ts";

export interface DrawingItemDiffs {
  changedItems: readonly DrawingItem[];
  deletedItemIds: readonly string[];
}

/** Saving a canvas. An item stays with the holder that has it, so that a stroke rewrites a hundred items at most. */
export interface DrawingSaves {
  /** These are all its items from now on. */
  setDrawingItems__RUNS_IN_WORKER__(items: readonly DrawingItem[], options?: DrawingSaveOptions): Promise<void>;
  setDrawingItemDiffs__RUNS_IN_WORKER__(diffs: DrawingItemDiffs, options?: DrawingSaveOptions): Promise<void>;
  /** For knowledge bases that the heavy worker does not have. */
  saveDrawingItemsInMainProcess__LAGGY__(items: readonly DrawingItem[], options?: DrawingSaveOptions): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DrawingSaves {}
}

const ITEMS_OF_A_HOLDER = 100;
const { APPLIED_POWERUPS, DRAWING } = ZibFieldKeys;

defineZibMethods<DrawingSaves>(
  {},
  {
    async setDrawingItems__RUNS_IN_WORKER__(items, options) {
      if (ownsLocalStore) return save(this, async () => items, options);
      await heavyWorkerFunctions.saveDrawingItemsInHeavyWorker(this.owner, this._id, items, options);
    },
    async setDrawingItemDiffs__RUNS_IN_WORKER__(diffs, options) {
      if (!ownsLocalStore) {
        await heavyWorkerFunctions.saveDrawingItemDiffsInHeavyWorker(this.owner, this._id, diffs, options);
        return;
      }
      const { changedItems, deletedItemIds } = diffs;
      const replaced = new Set([...deletedItemIds, ...changedItems.map(({ _id }) => _id)]);
      const others = async () => (await this.getAllAliveDrawingItems()).filter(({ _id }) => !replaced.has(_id));
      return save(this, async () => [...(await others()), ...changedItems], options);
    },
    saveDrawingItemsInMainProcess__LAGGY__(items, options) {
      return save(this, async () => items, options);
    },
  },
);

function save(
  document: ZibObject,
  readItems: () => Promise<readonly DrawingItem[]>,
  options: DrawingSaveOptions | undefined,
): Promise<void> {
  return withLock(`setDrawingItems:${document.owner}:${document._id}`, () =>
    writeGuarantee(`saveDrawingItems.${document._id}`, async () => {
      const holders = await holdersOf(document);
      const shares = new Map(holders.map((holder) => [holder, [] as DrawingItem[]]));
      const homeless: DrawingItem[] = [];
      for (const item of await readItems()) {
        // Cards are made from the document alone.
        const holder = item.occlusionCard ? document : holders.find((each) => each[DRAWING]?.[item._id]);
        (holder ? shares.get(holder)! : homeless).push(item);
      }
      const last = holders.at(-1)!;
      const taken = new Set([...Object.keys(last[DRAWING] ?? {}), ...shares.get(last)!.map(({ _id }) => _id)]);
      shares.get(last)!.push(...homeless.splice(0, Math.max(0, ITEMS_OF_A_HOLDER - taken.size)));
      while (homeless.length > 0) {
        const fields = { [APPLIED_POWERUPS]: { [BuiltInPowerupCode.DrawingItems]: { v: true } } };
        shares.set(await createChildZib(document, fields), homeless.splice(0, ITEMS_OF_A_HOLDER));
      }
      for (const [holder, items] of shares) await holder._innerSetDrawingItemsDirectly(items, options);
      await cardUpkeep().ensureCardsExistForZib(document);
    }),
  );
}
