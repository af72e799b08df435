import type { StoredDocument } from "#client/records/document_fields.ts";
import {
  otherSchedulerDefaults,
  phaseSchedulerDefaults,
  SCHEDULER_COLLECTION_NAME,
  type SchedulerConfig,
  type SchedulerDocument,
  SchedulerType,
} from "#client/records/scheduler_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { ClientCollectionCache } from "#client/storage/documents/client_collection_cache.ts";
import type { DocumentCollection, WriteOptions } from "#client/storage/documents/document_collection.ts";
import { OwnershipLevel } from "#client/storage/ids/ownership.ts";

/** A stored way of scheduling, which Zibs choose for themselves and what is below them. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the stored document has the fields.
export class SpacedRepetitionScheduler {
  isPluginScheduler(): boolean {
    return this.getType() === SchedulerType.PLUGIN;
  }

  getType(): SchedulerType {
    return this.schedulerType ?? SchedulerType.DEFAULT;
  }

  getDisplayName(): string {
    return this.name || (this.isPluginScheduler() && this.pluginName) || this.getType().toUpperCase();
  }

  update(changes: SchedulerConfig, options?: WriteOptions): Promise<void> {
    return SpacedRepetitionSchedulerCollection(this.owner!).update(this._id, { $set: { ...changes } }, options);
  }

  remove(): Promise<void> {
    return SpacedRepetitionSchedulerCollection(this.owner!).remove(this._id);
  }
}
export interface SpacedRepetitionScheduler extends SchedulerDocument {}

const collections = new ClientCollectionCache(
  SCHEDULER_COLLECTION_NAME,
  OwnershipLevel.KNOWLEDGEBASE,
  (owner) =>
    new ClientCollection<SpacedRepetitionScheduler>({
      collectionName: SCHEDULER_COLLECTION_NAME,
      owner,
      ownershipLevel: OwnershipLevel.KNOWLEDGEBASE,
      transformFunction: (document: StoredDocument) =>
        Object.setPrototypeOf(document, SpacedRepetitionScheduler.prototype),
    }),
);

export function SpacedRepetitionSchedulerCollection(
  knowledgeBaseId: string,
): DocumentCollection<SpacedRepetitionScheduler> {
  return collections.lookup(knowledgeBaseId);
}

/** What schedules cards while the user has chosen nothing. It needs no document, so that no two devices make one each. */
export const defaultScheduler: SchedulerConfig = Object.freeze({ schedulerType: SchedulerType.FSRS });

/** The scheduler for all Zibs that choose none. Nothing while it was never changed. */
export async function getGlobalSchedulerAsync(knowledgeBaseId: string): Promise<SpacedRepetitionScheduler | undefined> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: knowledgeBaseId });
  const id = coreUserSettings.spacedRepetitionSchedulerIdKb.getNonReactive({ owner: knowledgeBaseId });
  return id ? findScheduler(id, knowledgeBaseId) : undefined;
}

export async function findScheduler(
  id: string,
  knowledgeBaseId: string,
): Promise<SpacedRepetitionScheduler | undefined> {
  const collection = SpacedRepetitionSchedulerCollection(knowledgeBaseId);
  await collection.waitUntilReactiveStoreLoaded();
  return collection.findOne(id, { reactive: false });
}

/** For the settings of the global scheduler, which change a stored one. */
export async function createGlobalSchedulerIfDoesntExist(knowledgeBaseId: string): Promise<SpacedRepetitionScheduler> {
  // On a new device the one that the user has set up is still on its way, and a second one would take its place.
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: knowledgeBaseId, strictFirstSignup: true });
  const collection = SpacedRepetitionSchedulerCollection(knowledgeBaseId);
  await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  const existing = await getGlobalSchedulerAsync(knowledgeBaseId);
  if (existing) return existing;
  const created = await collection.insert({
    ...phaseSchedulerDefaults,
    ...otherSchedulerDefaults,
    ...defaultScheduler,
    createdAt: currentTimeMs(),
  });
  await coreUserSettings.spacedRepetitionSchedulerIdKb.set(created._id, { owner: knowledgeBaseId });
  return created;
}
