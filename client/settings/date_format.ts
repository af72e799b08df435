import { Tracker } from "#client/runtime/signals/tracker.ts";
import { DEFAULT_DATE_FORMAT, settingsTable } from "./settings_table.ts";

/** In place of a format: the user's own pattern counts. */
export const CUSTOM_FORMAT = "Custom";
const { dateFormatting, dateFormattingCustom } = settingsTable;

/** The pattern in which the user writes dates. Reactive. */
export function getDateFormat(): string {
  const chosen = dateFormatting.get() || DEFAULT_DATE_FORMAT;
  return chosen === CUSTOM_FORMAT ? dateFormattingCustom.get() || DEFAULT_DATE_FORMAT : chosen;
}

/** The same, for code that must not take the default for the user's choice while the settings load. */
export async function getDateFormatFromDb(): Promise<string> {
  await dateFormatting.getFromDb();
  return Tracker.nonreactive(getDateFormat);
}
