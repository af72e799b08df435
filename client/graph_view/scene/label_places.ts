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
