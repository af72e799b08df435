/*
 * Decides for the schedulers of a backup whether one that is here can take their place or a new
 * one is needed. The loop looks for a match by id, then by equal settings, and enters the outcome
 * in the plan. Nothing is stored here: the caller gets the mapping of ids and the documents to
 * add.
 */
import { dequal } from "dequal";
import { SpacedRepetitionSchedulerCollection } from "#client/cards/schedulers/scheduler_collection.ts";
import { toasts } from "#client/model/needs.ts";
import { SyncFieldKeys } from "#client/records/document_fields.ts";
import type { SchedulerDocument } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { generateId } from "#client/storage/ids/document_id.ts";

const MOST_SCHEDULERS = 20;
/**
 * The text spells out the number 20, so it has to change together with `MOST_SCHEDULERS`.
 */
const WARNING =
  "This backup has {{count}} spaced repetition schedulers. Only the first 20 will be imported. If you didn't create this many schedulers, it's extremely likely that this is due to an old bug and you can ignore this warning.";
const notCompared = new Set<string>(["_id", "owner", "name", "createdAt", ...Object.values(SyncFieldKeys)]);

export interface SchedulerPlan {
  /** What a scheduler of the backup is here. */
  idsHere: Map<string, string>;
  /** Those that nothing here equals. */
  added: SchedulerDocument[];
}

/** Schedulers that are equal in all that counts are one: else every import would bring its own. */
export async function importSchedulersFromBackup(
  knowledgeBaseId: string,
  schedulers: readonly SchedulerDocument[],
  globalDefaultId: string | undefined,
): Promise<SchedulerPlan> {
  if (schedulers.length > MOST_SCHEDULERS) toasts().warning(translate(WARNING, { count: schedulers.length }));
  const collection = SpacedRepetitionSchedulerCollection(knowledgeBaseId);
  await collection.waitUntilReactiveStoreLoaded();
  const own = collection.findAllNonReactive();
  const plan: SchedulerPlan = { idsHere: new Map(), added: [] };
  // Schedulers past the twentieth get no entry in `idsHere`, so a lookup there may find nothing.
  for (const scheduler of schedulers.slice(0, MOST_SCHEDULERS)) {
    // The same id wins even if the settings differ. Searching `plan.added` too lets two equal
    // schedulers of one backup share one new id.
    const equal =
      own.find(({ _id }) => _id === scheduler._id) ??
      [...own, ...plan.added].find((each) => dequal(settingsOf(each), settingsOf(scheduler)));
    const id = equal?._id ?? generateId();
    plan.idsHere.set(scheduler._id, id);
    if (equal) continue;
    const name =
      scheduler._id === globalDefaultId
        ? translate("Was the Global Default Scheduler from Imported KB")
        : scheduler.name;
    plan.added.push({ ...settingsOf(scheduler), _id: id, name, createdAt: scheduler.createdAt });
  }
  return plan;
}

function settingsOf(scheduler: SchedulerDocument): Record<string, unknown> {
  // Missing, undefined and null count as the same: `{ a: 1, b: null }` equals `{ a: 1 }`.
  const set = Object.entries(scheduler).filter(([field, value]) => !notCompared.has(field) && value !== undefined);
  return Object.fromEntries(set.filter(([, value]) => value !== null));
}
