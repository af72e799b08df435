/**
 * The heights of a long column of rows. Each is taken to be `usual` until it was measured. Finding a row and placing one take
 * a few steps, whatever the number of rows: sums of differences are kept for stretches of rows, each twice as long as the next.
 */
export class RowHeights {
  private readonly differences: Float64Array;
  private readonly sums: Float64Array;

  constructor(
    readonly count: number,
    readonly usual: number,
    /** Of the same list before rows have come or gone: those above that place are as high as they were. */
    former?: RowHeights,
  ) {
    this.differences = new Float64Array(count);
    this.sums = new Float64Array(count + 1);
    for (let row = 0; row < Math.min(count, former?.count ?? 0); row++) this.set(row, former!.heightOf(row));
  }

  private heightOf(row: number): number {
    return this.usual + this.differences[row]!;
  }

  get total(): number {
    return this.topOf(this.count);
  }

  /** Answers by how much it has grown. */
  set(row: number, height: number): number {
    const grown = height - this.usual - this.differences[row]!;
    if (grown === 0) return 0;
    this.differences[row]! += grown;
    for (let end = row + 1; end <= this.count; end += end & -end) this.sums[end]! += grown;
    return grown;
  }

  topOf(row: number): number {
    let top = row * this.usual;
    for (let end = row; end > 0; end -= end & -end) top += this.sums[end]!;
    return top;
  }

  /** The row at this distance from the top. */
  rowAt(distance: number): number {
    let row = 0;
    let left = distance;
    for (let step = 2 ** Math.floor(Math.log2(Math.max(1, this.count))); step >= 1; step /= 2) {
      const next = row + step;
      if (next > this.count) continue;
      const height = step * this.usual + this.sums[next]!;
      if (height > left) continue;
      row = next;
      left -= height;
    }
    return Math.min(row, Math.max(0, this.count - 1));
  }
}
