import { endOfLearningDay, startOfLearningDay } from "#client/records/learning_days.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getHoursOfNewDays } from "#client/settings/learning_day_settings.ts";

const newDay = new EventHub("newDay");
let isRunning = false;

/** Timers stand still while the computer sleeps, and the user may move the hour at which days begin. */
const LONGEST_WAIT_MS = 60_000;

/**
 * The listener is told when a learning day begins, once after a sleep over several days, and when the day has other bounds
 * after a flight into another time zone. Never stops.
 */
export function addNewDayListener(listener: () => void): () => void {
  if (!isRunning) waitForNextDay();
  isRunning = true;
  return newDay.addListener(listener);
}

const daysBegun = new ReactiveVar<number>(0, Object.is, "daysBegun");
let isCounting = false;

/** Whoever reads what is true today reads it anew when a learning day begins, or the time zone is another one. */
export function reactOnNewDay(): void {
  if (!Tracker.active) return;
  if (!isCounting) addNewDayListener(() => daysBegun.set(daysBegun.getNonReactive() + 1));
  isCounting = true;
  daysBegun.get();
}

/** Knowledge bases may begin their days at different hours. */
function waitForNextDay(): void {
  const now = currentTimeMs();
  const startHours = Tracker.nonreactive(getHoursOfNewDays);
  const rest = Math.min(...startHours.map((hour) => endOfLearningDay(now, hour).getTime())) + 1 - now;
  // With their time zone: local midnights that somebody has kept mean nothing in another one.
  const daysAt = (time: number) => startHours.map((hour) => startOfLearningDay(time, hour).toString()).join();
  // Not only when the timer ends: after a flight it would be in the new time zone.
  const present = daysAt(now);
  const onTimer = () => {
    const isOver = daysAt(currentTimeMs()) !== present;
    waitForNextDay();
    if (isOver) newDay.dispatchEvent();
  };
  setTimeout(onTimer, Math.min(Math.max(0, rest), LONGEST_WAIT_MS));
}
