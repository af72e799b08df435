/** In pixels: names lie on each other where they touch the same cell. */
const CELL = 6;

/** Remembers where names stand, so that none lies on another. */
export class LabelPlaces {
  private readonly columns: number;
  private readonly rows: number;
  private readonly taken: Uint8Array;

  constructor(width: number, height: number) {
    this.columns = Math.ceil(width / CELL) + 1;
    this.rows = Math.ceil(height / CELL) + 1;
    this.taken = new Uint8Array(this.columns * this.rows);
  }

  /** No name may lie there. A rectangle partly outside counts as far as it is inside. */
  cover(left: number, top: number, width: number, height: number): void {
    const firstColumn = Math.max(0, Math.floor(left / CELL));
    const lastColumn = Math.min(this.columns - 1, Math.floor((left + width) / CELL));
    const lastRow = Math.min(this.rows - 1, Math.floor((top + height) / CELL));
    for (let row = Math.max(0, Math.floor(top / CELL)); row <= lastRow && firstColumn <= lastColumn; row++)
      this.taken.fill(1, row * this.columns + firstColumn, row * this.columns + lastColumn + 1);
  }

  /** Answers whether the rectangle was free and inside; it is taken from then on. */
  take(left: number, top: number, width: number, height: number): boolean {
    const firstColumn = Math.floor(left / CELL);
    const lastColumn = Math.floor((left + width) / CELL);
    const firstRow = Math.floor(top / CELL);
    const lastRow = Math.floor((top + height) / CELL);
    if (firstColumn < 0 || firstRow < 0 || lastColumn >= this.columns || lastRow >= this.rows) return false;
    for (let row = firstRow; row <= lastRow; row++) {
      const at = row * this.columns;
      if (this.taken.subarray(at + firstColumn, at + lastColumn + 1).includes(1)) return false;
    }
    for (let row = firstRow; row <= lastRow; row++) {
      const at = row * this.columns;
      this.taken.fill(1, at + firstColumn, at + lastColumn + 1);
    }
    return true;
  }
}
