/** How often each reactive reading has run since somebody counts, by its name, and what else was marked. Views begin with `VIEW_PREFIX`. */
export const performanceTrackers = { isCounting: false, counts: new Map<string, number>() };

export const VIEW_PREFIX = "useTracker ";

export function countRun(name: string): void {
  const { counts } = performanceTrackers;
  counts.set(name, (counts.get(name) ?? 0) + 1);
}

/** For what happens often and costs something, such as a wait. */
export function markDebugEvent(name: string): void {
  if (performanceTrackers.isCounting) countRun(name);
}
