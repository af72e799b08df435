/** Sorts behind every position that a list has. */
export const MAX_SORT_VALUE = 9_999_999;

export function sumOfNumbers(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0);
}

/** Null where there is nothing to take the average of. */
export function averageOfNumbers(numbers: readonly number[] | null | undefined): number | null {
  return numbers?.length ? sumOfNumbers(numbers) / numbers.length : null;
}

/** Halves go up, also below zero. */
export function roundToDigits(value: number, digits = 0, factor = 10 ** digits): number {
  return Math.round(value * factor) / factor;
}
