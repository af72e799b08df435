import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";

const FIRST_TICKS = 10;

let waiting: (() => void)[] | undefined = [];

/** For work that must not hold up the start: it runs when the application has started. */
export function onAppStarted(callback: () => void): void {
  if (waiting) waiting.push(callback);
  else afterFirstTicks(callback);
}

/** Runs what has waited, in the order in which it came. One that fails does not keep it from the rest. */
export function startApp(): void {
  const callbacks = waiting ?? [];
  waiting = undefined;
  for (const callback of callbacks) {
    try {
      callback();
    } catch (error) {
      reportErrorToSentry("Work at the start failed", {}, error);
    }
  }
}

/** Runs the callback ten short timers later: the first screen comes first. */
export function afterFirstTicks(callback: () => void): void {
  let ticks = 0;
  const tick = () => {
    ticks++;
    if (ticks === FIRST_TICKS) callback();
    else setTimeout(tick, 1);
  };
  setTimeout(tick, 1);
}

/** Becomes true ten short timers later. */
export function makeFirstTickFlag(): WaitableFlag {
  const flag = new WaitableFlag("firstTickWaiterFlag");
  afterFirstTicks(() => flag.set(true));
  return flag;
}

const firstTicksAreOver = makeFirstTickFlag();

/** For code that reads large indexes right after the page has loaded. */
export function isInFirstTicks(): boolean {
  return !firstTicksAreOver.triggered;
}
