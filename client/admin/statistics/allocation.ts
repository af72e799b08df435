/** How many users are in one group of an experiment, among all that take part. */
export interface GroupAllocation {
  groupSize: number;
  total: number;
  /** The share that it should have, from 0 to 1. Nothing when the experiment names none. */
  targetRatio: number | undefined;
  numGroups: number;
}

/** All warnings about one experiment together come by chance in so many cases. */
const WARNING_LEVEL = 0.001;

/** Whether a group is too large or too small for chance. Rather too few warnings than too many. */
export function isAllocationMismatch({ groupSize, total, targetRatio: target, numGroups }: GroupAllocation): boolean {
  if (!(total > 0) || target === undefined) return false;
  if (target === 0) return groupSize !== 0;
  if (target === 1) return groupSize !== total;
  const share = groupSize / total;
  const term = (observed: number, expected: number) => (observed === 0 ? 0 : observed * Math.log(observed / expected));
  const divergence = term(share, target) + term(1 - share, 1 - target);
  return Math.LN2 - total * divergence < Math.log(WARNING_LEVEL / numGroups);
}

const LANCZOS = [
  0.99999999999980993, 676.5203681218851, -1259.1392167224028, 771.32342877765313, -176.61502916214059,
  12.507343278686905, -0.13857109526572012, 9.9843695780195716e-6, 1.5056327351493116e-7,
];

/** The logarithm of the gamma function, which continues the factorials: of n + 1 it is that of n!. */
export function logGamma(x: number): number {
  if (x < 0.5) return Math.log(Math.PI) - Math.log(Math.sin(Math.PI * x)) - logGamma(1 - x);
  const t = x - 1;
  const [first, ...others] = LANCZOS;
  const sum = others.reduce((before, coefficient, i) => before + coefficient / (t + i + 1), first);
  const n = t + 7.5;
  return 0.5 * Math.log(2 * Math.PI) + (t + 0.5) * Math.log(n) - n + Math.log(sum);
}

/**
 * How often chance alone brings a group that is at least so far off, on either side: exact, where the warning goes by a bound. From 0
 * to 1.
 */
export function chanceOfAllocation(groupSize: number, total: number, target: number): number {
  if (target <= 0 || target >= 1) return groupSize === Math.round(total * target) ? 1 : 0;
  const choices = logGamma(total + 1) - logGamma(groupSize + 1) - logGamma(total - groupSize + 1);
  let chance = Math.exp(choices + groupSize * Math.log(target) + (total - groupSize) * Math.log(1 - target));
  let sum = 0;
  // From here away from the target, each size is less likely than the one before.
  const step = groupSize >= total * target ? 1 : -1;
  for (let size = groupSize; size >= 0 && size <= total && chance > sum * 1e-12; size += step) {
    sum += chance;
    const ratio = ((total - size) / (size + 1)) * (target / (1 - target));
    chance *= step > 0 ? ratio : (size / (total - size + 1)) * ((1 - target) / target);
  }
  return Math.min(1, 2 * sum);
}
