type Test = (value: number) => Promise<boolean>;

const MOST_PROBES = 4;

/** The smallest value that passes, found near the estimate. Nothing when none up to `upper` does. */
export async function searchFromEstimate(estimate: number, upper: number, passes: Test): Promise<number | undefined> {
  let probe = Math.min(upper, Math.max(1, Math.round(estimate)));
  const step = stepFrom(probe);
  let failing = 0;
  for (let probes = 0; probes < MOST_PROBES; probes++) {
    if (await passes(probe)) {
      const below = Math.max(1, probe - stepFrom(probe));
      if (below === probe || below <= failing || !(await passes(below))) return probe;
      return findSmallest(1, below, passes);
    }
    if (probe === upper) return undefined;
    failing = probe;
    probe = Math.min(upper, probe + step);
  }
  return (await passes(upper)) ? findSmallest(probe, upper, passes) : undefined;
}

const stepFrom = (value: number) => Math.max(5, Math.ceil(0.02 * value));

/** The smallest value that passes, where the last one does and all above a passing one do. */
export async function findSmallest(first: number, last: number, passes: Test): Promise<number> {
  let [low, high] = [first, last];
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    if (await passes(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}
