import { dayTitle } from "#client/model/daily/day_title.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { getDateFormat } from "#client/settings/date_format.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";

const { dateFormatting, dateFormattingCustom } = settingsTable;
/** In place of a format: the user's own pattern counts. */
export const CUSTOM_FORMAT = "Custom";

const renameDailyDocuments = registerHeavyFunction<[KnowledgeBaseId, from: string, to: string], void>(
  "renameDailyDocuments",
  { mayRepeat: true },
);

/** The pages of days get their titles in the new format. */
export async function chooseDateFormat(format: string): Promise<void> {
  await changeFormat(() => dateFormatting.set(format, NOT_FOR_UNDO));
}

export async function chooseDatePattern(pattern: string): Promise<void> {
  await changeFormat(() => dateFormattingCustom.set(pattern, NOT_FOR_UNDO));
}

async function changeFormat(change: () => Promise<void>): Promise<void> {
  const before = Tracker.nonreactive(getDateFormat);
  await change();
  const after = Tracker.nonreactive(getDateFormat);
  if (after === before) return;
  // A second choice looks for the titles that the first one gives.
  await withLock("renameDailyDocuments", () => renameDailyDocuments(currentKnowledgeBaseId(), before, after));
}

/** A pattern without a day, month and year would give several days one name. */
export function isDatePattern(pattern: string): boolean {
  const names = [new Date(2024, 0, 2), new Date(2024, 0, 3), new Date(2024, 1, 2), new Date(2025, 0, 2)].map((day) =>
    dayTitle(day, pattern),
  );
  return new Set(names).size === names.length;
}
