let pendingRuns: (() => void)[] = [];

/** Folds the calls within one animation frame into one, with the last arguments. All share a single frame request. */
export function animationFrameDebounce<Args extends unknown[]>(fn: (...args: Args) => void): (...args: Args) => void {
  let latestArgs: Args;
  let isQueued = false;
  const run = () => {
    isQueued = false;
    fn(...latestArgs);
  };
  return (...args) => {
    latestArgs = args;
    if (isQueued) return;
    isQueued = true;
    if (pendingRuns.length === 0) requestAnimationFrame(runPending);
    pendingRuns.push(run);
  };
}

function runPending(): void {
  // What is called from now on waits for the next frame.
  const runs = pendingRuns;
  pendingRuns = [];
  for (const run of runs) {
    try {
      run();
    } catch (error) {
      console.error("animationFrameDebounced callback failed", error);
    }
  }
}
