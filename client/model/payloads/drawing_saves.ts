import { dequal } from "dequal";
import { PersistedLogs } from "#client/diagnostics/persisted_logs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type DrawingItem, isForCards } from "#client/records/drawing_item.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { ownsLocalStore } from "#client/storage/locks/storage_mode.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { type DrawingSaveOptions, holdersOf, pathOfDrawingItem } from "./drawing_holders.ts";
import { itemOf } from "./drawing_items.ts";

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
/** In characters. The backend refuses notes that are much larger. */
const SIZE_OF_A_HOLDER = 500_000;
const { APPLIED_POWERUPS, DOC_UPDATED, DRAWING, IS_NOT_SHOWN_IN_EDITOR } = ZibFieldKeys;

defineZibMethods<DrawingSaves>(
  {},
  {
    async setDrawingItems__RUNS_IN_WORKER__(items, options) {
      if (ownsLocalStore) return save(this, "full-snapshot", allItems(items), options);
      await heavyWorkerFunctions.saveDrawingItemsInHeavyWorker(this.owner, this._id, items, options);
    },
    async setDrawingItemDiffs__RUNS_IN_WORKER__(diffs, options) {
      if (ownsLocalStore) return save(this, "item-diffs", async () => diffs, options);
      await heavyWorkerFunctions.saveDrawingItemDiffsInHeavyWorker(this.owner, this._id, diffs, options);
    },
    saveDrawingItemsInMainProcess__LAGGY__(items, options) {
      return save(this, "full-snapshot", allItems(items), options);
    },
  },
);

type SaveOperation = "full-snapshot" | "item-diffs";

const allItems = (items: readonly DrawingItem[]) => async (holders: readonly ZibObject[]) => {
  const kept = new Set(items.map(({ _id }) => _id));
  const stored = holders.flatMap((holder) => Object.keys(holder[DRAWING] ?? {}));
  return { changedItems: items, deletedItemIds: stored.filter((id) => !kept.has(id)) };
};

const lockOf = ({ _id, owner }: ZibObject) => `setDrawingItems:${owner}:${_id}`;

function save(
  document: ZibObject,
  operation: SaveOperation,
  readDiffs: (holders: readonly ZibObject[]) => Promise<DrawingItemDiffs>,
  options?: DrawingSaveOptions,
): Promise<void> {
  return withLock(lockOf(document), () =>
    writeGuarantee(`saveDrawingItems.${document._id}`, async () => {
      const holders = await holdersOf(document);
      const diffs = await readDiffs(holders);
      // A stroke on a full canvas needs no look at all others.
      const priorLiveItems = diffs.deletedItemIds.length > 1 ? countLiveItems(holders) : 0;
      const { removed, hasChanged, hasOtherAreas } = await writeDrawingItems(document, holders, diffs, options);
      // Who draws edits the document.
      if (hasChanged) await document.update({ [DOC_UPDATED]: currentTimeMs() }, { dontAddToUndoRedo: true });
      if (hasOtherAreas) await cardUpkeep().ensureCardsExistForZib(document);
      if (removed.length > 1) logRemoval(document, removed, { operation, priorLiveItems });
    }),
  );
}

interface WrittenItems {
  removed: readonly DrawingItem[];
  hasChanged: boolean;
  /** Some of them make cards, or did until now. */
  hasOtherAreas: boolean;
  newHolders: readonly ZibObject[];
}

/**
 * Looks only at the items that are named: a stroke on a full canvas costs no more than the first one. New ones go to the last
 * holder, then to new children of `owner`. An item that makes cards lies on `owner`, if that is a holder.
 */
export async function writeDrawingItems(
  owner: ZibObject,
  holders: readonly ZibObject[],
  { changedItems, deletedItemIds }: DrawingItemDiffs,
  { setToNullInsteadOfGraveyardTimestamp, isStepOfNotes }: DrawingSaveOptions & { isStepOfNotes?: boolean } = {},
): Promise<WrittenItems> {
  const changesByHolder = new Map<ZibObject, ChangeSet>(holders.map((holder) => [holder, {}]));
  const write = (holder: ZibObject, id: string, item: DrawingItem | null) => {
    changesByHolder.get(holder)![pathOfDrawingItem(id)] = item;
  };
  const removed: DrawingItem[] = [];
  const remove = (id: string, except?: ZibObject) => {
    for (const holder of holders) {
      const item = holder[DRAWING]?.[id]?.i;
      if (!item || item.deletedAt || holder === except) continue;
      write(holder, id, setToNullInsteadOfGraveyardTimestamp ? null : { ...item, deletedAt: currentTimeMs() });
      if (!except) removed.push(item);
    }
  };
  const changed = new Set(changedItems.map(({ _id }) => _id));
  for (const id of new Set(deletedItemIds)) if (!changed.has(id)) remove(id);

  const homeless: DrawingItem[] = [];
  let hasOtherAreas = removed.some(isForCards);
  for (const item of changedItems) {
    const places = holders.filter((each) => each[DRAWING]?.[item._id]);
    const itemAt = (place: ZibObject) => place[DRAWING]![item._id]!.i;
    const home =
      isForCards(item) && holders.includes(owner)
        ? owner
        : (places.find((each) => itemAt(each) && !itemAt(each)!.deletedAt) ?? places.find(itemAt) ?? places[0]);
    if (!home) {
      homeless.push(item);
      continue;
    }
    const place = home[DRAWING]?.[item._id];
    const stored = place?.i;
    if (dequal(stored, item) || dequal(itemOf(place), item)) continue;
    write(home, item._id, item);
    hasOtherAreas ||= isForCards(item) || (!!stored && isForCards(stored));
    // It has become an area of a card, or stopped being one.
    remove(item._id, home);
  }

  const last = holders.at(-1);
  if (last && homeless.length > 0) {
    const taken = new Set([...Object.keys(last[DRAWING] ?? {}), ...itemIdsIn(changesByHolder.get(last)!)]);
    const count = countFitting(homeless, taken.size, JSON.stringify(last[DRAWING] ?? {}).length);
    for (const item of homeless.splice(0, count)) write(last, item._id, item);
  }
  for (const [holder, changes] of changesByHolder) {
    if (Object.keys(changes).length === 0) continue;
    await holder.update(changes, { dontAddToUndoRedo: !isStepOfNotes });
    await holder.markTemplateInstanceAsChangedAfterCreation();
  }
  const hasChanged = homeless.length > 0 || [...changesByHolder.values()].some((each) => Object.keys(each).length > 0);
  const newHolders: ZibObject[] = [];
  for (const items of inPortions(homeless)) newHolders.push(await createHolder(owner, items));
  return { removed, hasChanged, hasOtherAreas, newHolders };
}

function createHolder(owner: ZibObject, items: readonly DrawingItem[]): Promise<ZibObject> {
  return createChildZib(owner, {
    [APPLIED_POWERUPS]: { [BuiltInPowerupCode.DrawingItems]: { v: true } },
    // No line of the outline: somebody would tidy it away, and its strokes with it.
    [IS_NOT_SHOWN_IN_EDITOR]: true,
    [DRAWING]: Object.fromEntries(items.map((item) => [item._id, { i: item }])),
  });
}

/**
 * Items that are too many or too large for one holder of the document move on to new ones, as they are. Their new places come
 * first: were this cut short, some would lie there twice, which every reader knows.
 */
export function spreadOverHolders(document: ZibObject, holder: ZibObject): Promise<void> {
  return withLock(lockOf(document), () =>
    writeGuarantee("spreadOverHolders", { pauseUndoRedo: true }, async () => {
      const movable = holder.getDirectlyStoredDrawingItems().filter((item) => !isForCards(item));
      const [, ...moved] = inPortions(movable);
      if (moved.length === 0) return;
      for (const items of moved) await createHolder(document, items);
      const emptied = moved.flat().map(({ _id }) => [pathOfDrawingItem(_id), null]);
      await holder.update(Object.fromEntries(emptied), { dontAddToUndoRedo: true });
    }),
  );
}

/** One that is larger than a holder should be has its own. */
function inPortions(items: readonly DrawingItem[]): DrawingItem[][] {
  const portions: DrawingItem[][] = [];
  for (const rest = [...items]; rest.length > 0; ) portions.push(rest.splice(0, Math.max(1, countFitting(rest))));
  return portions;
}

/** How many of them, from the first on, go into a holder that has so many already, of that size. */
function countFitting(items: readonly DrawingItem[], taken = 0, size = 0): number {
  let count = 0;
  for (const item of items.slice(0, Math.max(0, ITEMS_OF_A_HOLDER - taken))) {
    size += JSON.stringify(item).length;
    if (size > SIZE_OF_A_HOLDER) break;
    count++;
  }
  return count;
}

function countLiveItems(holders: readonly ZibObject[]): number {
  const stored = holders.flatMap((holder) => holder.getDirectlyStoredDrawingItems());
  return new Set(stored.flatMap(({ _id, deletedAt }) => (deletedAt ? [] : _id))).size;
}

const itemIdsIn = (changes: ChangeSet) => Object.keys(changes).map((path) => path.split(".")[1]!);

/** For who misses strokes: what went at once, never what it showed. */
function logRemoval(
  document: ZibObject,
  removed: readonly DrawingItem[],
  save: { operation: SaveOperation; priorLiveItems: number },
): void {
  const removedByType: Record<string, number> = {};
  for (const { type } of removed) removedByType[type] = (removedByType[type] ?? 0) + 1;
  PersistedLogs.addPersistedLog("drawing_deletions", "Drawing items removed", {
    documentId: document._id.slice(0, 128),
    ...save,
    removedItems: removed.length,
    removedOcclusionItems: removed.filter(({ occlusionCard }) => occlusionCard).length,
    removedByType,
  });
}
