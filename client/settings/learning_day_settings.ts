import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { CachedReading } from "./cached_reading.ts";
import { coreUserSettings } from "./core_user_settings.ts";

const nextDayStartsAtHour = new CachedReading(
  () => numberOr(coreUserSettings.nextDayStartsAt.get(), 4),
  "nextDayStartsAtHour",
);
const learnAheadLimitMs = new CachedReading(
  () => numberOr(coreUserSettings.learnAheadLimit.get(), 15) * ONE_MINUTE_MS,
  "learnAheadLimitMs",
);

/** The hour at which a learning day begins. Reactive. */
export function getNextDayStartsAtHour(): number {
  return nextDayStartsAtHour.get();
}

/** How long before its time a card may be practised. Reactive. */
export function getLearnAheadLimitMs(): number {
  return learnAheadLimitMs.get();
}

function numberOr(value: unknown, fallback: number): number {
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}
