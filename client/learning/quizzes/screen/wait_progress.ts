/** In percent, after so many seconds of work that is expected to take `expected` seconds. Never all of it. */
export function waitProgress(elapsed: number, expected: number): number {
  const full = 2 * expected;
  if (full > 0 && elapsed <= full) return (elapsed / full) * 95;
  return 95 + 4 * (1 - Math.exp(-(elapsed - full) / Math.max(full, 20)));
}
