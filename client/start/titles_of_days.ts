import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getDateFormat, getDateFormatFromDb } from "#client/settings/date_format.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";

/**
 * In which format this user has the pages of days named, by knowledge base. Others who write in
 * a knowledge base may have another format: each of them would rename all days at every start if this were known to the knowledge base.
 */
const formatOfDays = createNestedSetting<string>({ key: "formatOfDays", syncType: SettingSyncType.Sync });

const renameDailyDocuments = registerHeavyFunction<[KnowledgeBaseId, from: string, to: string], void>(
  "renameDailyDocuments",
  { mayRepeat: true },
);

/** The pages of days are called like all dates: at once where the user is, elsewhere when the knowledge base opens. */
export async function followDateFormat(): Promise<void> {
  await getDateFormatFromDb();
  Tracker.runOnDepsChangeAndImmediately(getDateFormat, () => void renameInTurn(), "followDateFormat");
}

/** Of several windows one does the work. A second choice looks for the titles that the first one gives. */
async function renameInTurn(): Promise<void> {
  const knowledgeBaseId = currentKnowledgeBaseId();
  await navigator.locks.request(`titlesOfDays:${knowledgeBaseId}`, async () => {
    const [before, now] = Tracker.nonreactive(
      () => [formatOfDays.getNested(knowledgeBaseId), getDateFormat()] as const,
    );
    if (before === now) return;
    if (before) await renameDailyDocuments(knowledgeBaseId, before, now);
    await formatOfDays.setNested(knowledgeBaseId, now, NOT_FOR_UNDO);
  });
}
