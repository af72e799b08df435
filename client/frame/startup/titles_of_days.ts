import { Tracker } from "#client/runtime/tracker.ts";
import { getDateFormat, getDateFormatFromDb } from "#client/settings/date_format.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getSettingsCollection, SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";

/** In which format the pages of days are called here. Nothing in a knowledge base whose days never had another one. */
const formatOfDays = createSetting<string>({ key: "formatOfDays", syncType: SettingSyncType.SyncKB });

const renameDailyDocuments = registerHeavyFunction<[KnowledgeBaseId, from: string, to: string], void>(
  "renameDailyDocuments",
  { mayRepeat: true },
);

/** The pages of days are called like all dates: at once where the user is, elsewhere when the knowledge base opens. */
export async function followDateFormat(): Promise<void> {
  await getSettingsCollection(
    SettingSyncType.SyncKB,
  ).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  await getDateFormatFromDb();
  Tracker.runOnDepsChangeAndImmediately(getDateFormat, () => void renameInTurn(), "followDateFormat");
}

/** Of several windows one does the work. A second choice looks for the titles that the first one gives. */
async function renameInTurn(): Promise<void> {
  await navigator.locks.request(`titlesOfDays:${currentKnowledgeBaseId()}`, async () => {
    const [before, now] = [formatOfDays.getNonReactive(), Tracker.nonreactive(getDateFormat)];
    if (before === now) return;
    if (before) await renameDailyDocuments(currentKnowledgeBaseId(), before, now);
    await formatOfDays.set(now, NOT_FOR_UNDO);
  });
}
