/** How much of a whole each gets that would take so much of it. What those leave that need little goes to the others. */
export function fairShares(wanted: readonly number[], most: number): number[] {
  const shares = [...wanted];
  const fromLeast = wanted.map((_, i) => i).sort((a, b) => wanted[a]! - wanted[b]!);
  let left = most;
  for (const [n, i] of fromLeast.entries()) {
    shares[i] = Math.min(wanted[i]!, Math.floor(left / (wanted.length - n)));
    left -= shares[i]!;
  }
  return shares;
}
