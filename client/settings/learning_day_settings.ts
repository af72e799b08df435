import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isDatabaseStoreEnabled, type KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { CachedReading } from "./cached_reading.ts";
import { coreUserSettings } from "./core_user_settings.ts";

const DEFAULT_HOUR = 4;
/** One for each knowledge base of which somebody has asked it. */
const nextDayStartsAtHour = new Map<KnowledgeBaseId, CachedReading<number>>();
const learnAheadLimitMs = new CachedReading(
  () => numberOr(coreUserSettings.learnAheadLimit.get(), 15) * ONE_MINUTE_MS,
  "learnAheadLimitMs",
);

/** The hour at which a learning day begins. Reactive. */
export function getNextDayStartsAtHour(owner = currentKnowledgeBaseId()): number {
  let hour = nextDayStartsAtHour.get(owner);
  if (!hour) {
    hour = new CachedReading(() => {
      // Articles are read within somebody's own days.
      const chosenIn = isDatabaseStoreEnabled(owner) ? owner : currentKnowledgeBaseId();
      return numberOr(coreUserSettings.nextDayStartsAt.get({ owner: chosenIn }), DEFAULT_HOUR);
    }, "nextDayStartsAtHour");
    nextDayStartsAtHour.set(owner, hour);
  }
  return hour.get();
}

/** All hours at which learning days begin here. Reactive. */
export function getHoursOfNewDays(): number[] {
  const hours = [...nextDayStartsAtHour.values()].map((hour) => hour.get());
  return hours.length > 0 ? hours : [DEFAULT_HOUR];
}

/** How long before its time a card may be practised. Reactive. */
export function getLearnAheadLimitMs(): number {
  return learnAheadLimitMs.get();
}

function numberOr(value: unknown, fallback: number): number {
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}
