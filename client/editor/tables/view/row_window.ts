/** So few are mounted at once, and nothing is measured for them. */
const FEW_ROWS = 60;
const ESTIMATED_HEIGHT = 37;

/** Which rows of a long table are in sight, by their heights as last measured. */
export class RowWindow {
  private readonly heights = new Map<string, number>();

  /** `top` and `bottom` are the edges of the visible part, from the top of the first row. */
  find(rows: readonly string[], top: number, bottom: number): { first: number; end: number } {
    if (rows.length <= FEW_ROWS) return { first: 0, end: rows.length };
    let [first, end, y] = [rows.length, 0, 0];
    for (let row = 0; row < rows.length && y <= bottom; row++) {
      y += this.heightOf(rows[row]!);
      if (y < top) continue;
      first = Math.min(first, row);
      end = row + 1;
    }
    return first < end ? { first, end } : { first: 0, end: 0 };
  }

  heightOfAll(rows: readonly string[]): number {
    return rows.reduce((sum, id) => sum + this.heightOf(id), 0);
  }

  setHeight(rowId: string, height: number): void {
    if (height > 0) this.heights.set(rowId, height);
  }

  private heightOf(rowId: string): number {
    return this.heights.get(rowId) ?? ESTIMATED_HEIGHT;
  }
}
