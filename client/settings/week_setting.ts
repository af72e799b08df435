/*
 * Keeps whether the week starts on Monday and gives it as a number: 1 for true, 0 for false.
 */
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { createSetting } from "./setting_definition.ts";

/** Nothing while it was never chosen. */
export const weekStartsOnMonday = createSetting<boolean>({
  key: "weekStartsOnMonday",
  syncType: SettingSyncType.Sync,
});

/** Reactive. */
export function chosenFirstDayOfWeek(): number | undefined {
  const startsOnMonday = weekStartsOnMonday.get();
  // Without this check, Number(undefined) would give NaN.
  return startsOnMonday === undefined ? undefined : Number(startsOnMonday);
}
