const FIRST_TICKS = 10;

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
