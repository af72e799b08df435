/**
 * Where a bottom sheet rests: the shares of its height by which it is moved down. 0 is fully shown, 1 is out of sight. At the
 * last one it is closed.
 */
export class BottomSheetSnapPoints {
  readonly fractions: readonly number[];

  constructor(fractions: readonly number[] = [0, 1]) {
    this.fractions = [...new Set(fractions)].sort((a, b) => a - b);
  }

  get lastIndex(): number {
    return this.fractions.length - 1;
  }

  at(index: number): number {
    return this.fractions[index] ?? 0;
  }

  indexOf(fraction: number): number {
    return this.fractions.indexOf(fraction);
  }

  /** The shares of the sheet that are in sight. */
  invert(): number[] {
    return this.fractions.map((fraction) => 1 - fraction);
  }

  /** Of two that are as near, the more open one. */
  indexOfNearest(fraction: number): number {
    const distances = this.fractions.map((each) => Math.abs(each - fraction));
    return distances.indexOf(Math.min(...distances));
  }

  clampIndex(index: number): number {
    return Math.max(0, Math.min(this.lastIndex, index));
  }
}
