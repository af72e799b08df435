/*
 * Maps the names that windows send to the functions that the heavy worker runs for notes. Each
 * entry is a loader: calling it gives a promise of the function, and that function then takes the
 * caller's arguments. Several loaders import their module only when asked, so that it isn't loaded
 * for other work. The saves and upgrades find their notes by owner and id, as the arguments carry
 * no note objects.
 */
import type { HeavyFunction } from "#client/storage/worker/needs.ts";
import type { DrawingSaveOptions } from "./payloads/drawing_holders.ts";
import type { DrawingItemDiffs } from "./payloads/drawing_saves.ts";
import { registerPowerup } from "./powerups/registry.ts";
import { ensureMay2026PowerupTypeChildrenMigrated, may2026UpgradeZibsBatch } from "./upgrades/on_demand.ts";
import { getZibCollection } from "./zib/zib_lookup.ts";
import type { ZibObject } from "./zib/zib_object.ts";

/**
 * Taken from the method itself, so that a change of its parameter shows up here as a type error.
 */
type DrawingItems = Parameters<ZibObject["setDrawingItems__RUNS_IN_WORKER__"]>[0];

/** What the heavy worker does for notes, by the names under which windows call it. */
export const noteHeavyFunctions: Record<string, () => Promise<HeavyFunction>> = {
  async fixLargeDrawingItems() {
    const { fixLargeDrawingItems } = await import("./upgrades/files.ts");
    return (knowledgeBaseId: string) => fixLargeDrawingItems({ knowledgeBaseId });
  },
  async fixDuplicateDrawingItems() {
    const { fixDuplicateDrawingItems } = await import("./upgrades/files.ts");
    return (knowledgeBaseId: string) => fixDuplicateDrawingItems({ knowledgeBaseId });
  },
  saveDrawingItemsInHeavyWorker:
    async () => async (owner: string, documentId: string, items: DrawingItems, options?: DrawingSaveOptions) =>
      (await getDocument(owner, documentId)).setDrawingItems__RUNS_IN_WORKER__(items, options),
  // Takes only changed items and the ids of deleted ones, where the entry above takes the items
  // themselves.
  saveDrawingItemDiffsInHeavyWorker:
    async () => async (owner: string, documentId: string, diffs: DrawingItemDiffs, options?: DrawingSaveOptions) =>
      (await getDocument(owner, documentId)).setDrawingItemDiffs__RUNS_IN_WORKER__(diffs, options),
  registerPowerupInWorker: async () => registerPowerup,
  readRemovedDocuments: async () => (await import("./undo/removed_unread.ts")).readRemovedDocuments,
  deleteAllZib: async () => (await import("./removal/remove_all.ts")).deleteAllZib,
  renameDailyDocuments: async () => (await import("./daily/renamed_days.ts")).renameDailyDocuments,
  ensureMay2026PowerupTypeChildrenMigratedInHeavyWorker: async () => ensureMay2026PowerupTypeChildrenMigrated,
  // A batch of one under a fixed reason. The batch entry below leaves the reason to its caller.
  may2026PowerupMigrationZibUpgradeInHeavyWorker: async () => (owner: string, zibId: string) =>
    upgradeZibs(owner, [zibId], "may2026PowerupMigrationZibUpgrade"),
  may2026UpgradeZibIdsBatchInHeavyWorker: async () => upgradeZibs,
};

/**
 * Throws when there is no such note, so a save of strokes fails visibly instead of seeming to
 * succeed.
 */
async function getDocument(owner: string, documentId: string): Promise<ZibObject> {
  const document = await getZibCollection(owner).findOneAsync(documentId);
  if (!document) throw new Error(`Zib ${documentId} not found. In worker: true`);
  return document;
}

async function upgradeZibs(owner: string, zibIds: string[], reason: string): Promise<void> {
  await may2026UpgradeZibsBatch(await getZibCollection(owner).findManyAsync(zibIds), reason);
}
