import { failures } from "../needs.ts";
import { WaitableFlag } from "../waiting/waitable_flag.ts";

const FIRST_TICKS = 10;

/** Nothing once the application has started. */
let waiting: (() => void)[] | undefined = [];

/** For work that needs the whole application. After its start it runs a moment later, never at once. */
export function onAppStarted(callback: () => void): void {
  if (waiting) waiting.push(callback);
  else afterFirstTicks(callback);
}

/** Runs what has waited, in order. One that fails does not keep back the rest. */
export function startApp(): void {
  const callbacks = waiting ?? [];
  waiting = undefined;
  for (const callback of callbacks) {
    try {
      callback();
    } catch (error) {
      failures().report(error, "onAppStarted");
    }
  }
}

/** Rises ten short timers from now. */
function makeFirstTickFlag(): WaitableFlag {
  const flag = new WaitableFlag("firstTickWaiterFlag");
  afterFirstTicks(() => flag.set(true));
  return flag;
}

/** Runs the callback ten short timers later: what the user sees and does first goes before. */
export function afterFirstTicks(callback: () => void): void {
  let ticks = 0;
  const tick = () => {
    ticks++;
    if (ticks === FIRST_TICKS) callback();
    else setTimeout(tick, 1);
  };
  setTimeout(tick, 1);
}

const firstTickFlag = makeFirstTickFlag();

/** This page or worker has only just loaded: what reads a large index now had better wait with `afterFirstTicks`. */
export function isInFirstTicks(): boolean {
  return !firstTickFlag.triggered;
}
