const STANDARD_DEVIATION = Math.sqrt(0.004);

/** The days times a random factor near 1, from 0.925 to 1.075. */
export function fuzzDays(days: number): number {
  const factor = 1 + STANDARD_DEVIATION * normallyDistributed();
  return days * Math.min(1.075, Math.max(0.925, factor));
}

function normallyDistributed(): number {
  return Math.sqrt(-2 * Math.log(1 - Math.random())) * Math.cos(2 * Math.PI * Math.random());
}
