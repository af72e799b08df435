import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { DeviceStoredValue } from "../device_stored_value.ts";

/** After these, somebody may want to be reminded. The last two are only counted. */
export type SignificantEvent =
  "EMPTIED_QUEUE" | "CREATE_5_FLASHCARDS_IN_SESSION" | "HIT_DAILY_TARGET" | "INVITED_FRIEND" | "VISITED_QUEUE";

export interface SignificantHistory {
  sessions: number;
  counts: Partial<Record<SignificantEvent, number>>;
  /** When the person was asked whether notifications may be sent. */
  requestTimes: readonly number[];
}

/** Reactive. */
export const getSignificantHistory = (): SignificantHistory => history.get();

const history = new DeviceStoredValue<SignificantHistory>({
  key: "significantEvents",
  defaultValue: { sessions: 0, counts: {}, requestTimes: [] },
});

export function trackSignificantEvent(event: SignificantEvent): void {
  const { counts, ...rest } = history.get();
  history.set({ ...rest, counts: { ...counts, [event]: (counts[event] ?? 0) + 1 } });
}

/** Once for each start of the page. */
export function countSession(): void {
  const before = history.get();
  history.set({ ...before, sessions: before.sessions + 1 });
}

export function incrementRequestAlertCount(): void {
  const before = history.get();
  history.set({ ...before, requestTimes: [...before.requestTimes, currentTimeMs()] });
}

const MINIMUM_SESSIONS = 3;
const REQUIRED: readonly SignificantEvent[] = ["EMPTIED_QUEUE", "CREATE_5_FLASHCARDS_IN_SESSION", "HIT_DAILY_TARGET"];
/** Each request lets more time pass before the next. */
const DELAYS_IN_DAYS = [1, 2, 3, 5, 8, 13, 21, 34];

/** Whoever has just begun, or was asked lately, is left in peace. */
export function mayAskForNotifications(
  { counts, requestTimes, sessions }: SignificantHistory = history.get(),
  now = currentTimeMs(),
): boolean {
  if (sessions < MINIMUM_SESSIONS || !REQUIRED.some((event) => counts[event])) return false;
  const last = requestTimes.at(-1);
  const delay = DELAYS_IN_DAYS[requestTimes.length - 1] ?? DELAYS_IN_DAYS.at(-1)!;
  return last === undefined || now - last >= delay * ONE_DAY_MS;
}
