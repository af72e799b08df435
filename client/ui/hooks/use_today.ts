import { useSyncExternalStore } from "react";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

const A_MINUTE_MS = 60_000;

const readToday = () => toDayText(new Date(currentTimeMs()));

/** One timer for all who show the time: a course has a lecture in each of its rows. */
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** The day where the user is, "YYYY-MM-DD". Pages stay open overnight, and timers stand still while the computer sleeps. */
export const useToday = (): string => useSyncExternalStore(listen, readToday);

/** Renders who shows what time it is anew each minute. */
export const useMinute = (): number => useSyncExternalStore(listen, () => Math.floor(currentTimeMs() / A_MINUTE_MS));

function listen(listener: () => void): () => void {
  listeners.add(listener);
  timer ??= setInterval(() => {
    for (const tell of listeners) tell();
  }, A_MINUTE_MS);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}
