/*
 * Upgrade steps that set right the stored schedulers of a knowledge base. Two of them work on the
 * full list from `schedulersOf`, which waits for the store to load before reading it; the other
 * two deal with a single scheduler. Each first tests for the state it mends and writes nothing
 * where that is absent.
 */
import { toasts } from "#client/model/needs.ts";
import type { UpgradeAction } from "#client/model/upgrades/upgrade_step.ts";
import { otherSchedulerDefaults, phaseSchedulerDefaults, SchedulerType } from "#client/records/scheduler_fields.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { account } from "#client/storage/needs.ts";
import {
  findScheduler,
  getGlobalSchedulerAsync,
  SpacedRepetitionSchedulerCollection,
} from "../schedulers/scheduler_collection.ts";

const MOST_SCHEDULERS = 100;
const REMOVED_AT_ONCE = 100;

async function schedulersOf(knowledgeBaseId: string) {
  const collection = SpacedRepetitionSchedulerCollection(knowledgeBaseId);
  await collection.waitUntilReactiveStoreLoaded();
  return { collection, schedulers: collection.findAllNonReactive() };
}

export const setSchedulerOwners: UpgradeAction = async ({ knowledgeBaseId }) => {
  const { collection, schedulers } = await schedulersOf(knowledgeBaseId);
  for (const { _id, owner } of schedulers) {
    // Only a missing owner is filled in; one that is set stays, even if it differs from the
    // collection's.
    if (!owner) await collection.update(_id, { $set: { owner: collection.owner } });
  }
};

/** For users who want learning steps in place of intervals that double. */
export const migrateToAnkiSM2: UpgradeAction = async ({ knowledgeBaseId }) => {
  const scheduler = await getGlobalSchedulerAsync(knowledgeBaseId);
  if (scheduler?.getType() !== SchedulerType.DEFAULT) return;
  // The type stands last so that it wins over any type among the spread defaults.
  await scheduler.update({ ...phaseSchedulerDefaults, ...otherSchedulerDefaults, schedulerType: SchedulerType.SM2 });
};

/** The account's first knowledge base once took the scheduler of another one for its own. */
export const migrateSRS: UpgradeAction = async ({ knowledgeBaseId }) => {
  if (knowledgeBaseId !== account().userId()) return;
  const options = { owner: knowledgeBaseId };
  const schedulerId = coreUserSettings.spacedRepetitionSchedulerIdKb.getNonReactive(options);
  if (!schedulerId) return;
  const others = UserDataStore.knowledgeBases.getNonReactive().filter(({ _id }) => _id !== knowledgeBaseId);
  const found = await Promise.all(
    others.map(({ _id }) => {
      getOrCreateDatabaseForOwner(_id);
      return findScheduler(schedulerId, _id);
    }),
  );
  // The id must turn up in another knowledge base before anything is removed. Then only the copy
  // here goes, along with the setting that points to it.
  if (!found.some(Boolean)) return;
  await SpacedRepetitionSchedulerCollection(knowledgeBaseId).remove(schedulerId);
  await coreUserSettings.spacedRepetitionSchedulerIdKb.set(undefined, options);
};

/** A fault made new ones without end. The oldest stay. */
export const deleteTooManySchedulers: UpgradeAction = async ({ knowledgeBaseId }) => {
  const { collection, schedulers } = await schedulersOf(knowledgeBaseId);
  if (schedulers.length <= MOST_SCHEDULERS) return;
  toasts().error(`You have too many schedulers! Some will be removed. Num = ${schedulers.length}`);
  // Schedulers without a creation time count as the newest, so they sort to the end and are among
  // the first to go.
  const age = (createdAt: number | undefined) => createdAt ?? Number.POSITIVE_INFINITY;
  const sorted = schedulers.toSorted((a, b) => (age(a.createdAt) < age(b.createdAt) ? -1 : 1));
  // With 250 schedulers, the first round removes those at 100 to 199 and the second those at 200
  // to 249. Each round is a write of its own, which keeps a long list from becoming one huge
  // write.
  for (let i = MOST_SCHEDULERS; i < sorted.length; i += REMOVED_AT_ONCE) {
    await writeGuarantee("deleteTooManySchedulers", { pauseUndoRedo: true }, () =>
      Promise.all(sorted.slice(i, i + REMOVED_AT_ONCE).map(({ _id }) => collection.remove(_id))),
    );
  }
};
