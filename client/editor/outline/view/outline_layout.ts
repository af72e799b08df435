import { columnsAround, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { RowSplice } from "../tree/outline_tree.ts";

/**
 * Where each row stands, in pixels from the top of the outline. Rows that were never on screen count with an estimated
 * height. A change costs one pass over a typed array at the next question.
 */
export class OutlineLayout {
  private heights = new Float64Array(64);
  /** `tops[row]`, and behind the last row the height of everything. Right up to `firstWrongTop`, itself not included. */
  private tops = new Float64Array(65);
  private firstWrongTop = 1;
  private length = 0;

  constructor(private readonly estimateHeight: (node: EditorTreeNode) => number) {}

  get totalHeight(): number {
    return this.top(this.length);
  }

  top(row: number): number {
    if (row >= this.firstWrongTop) this.computeTops();
    return this.tops[Math.min(row, this.length)];
  }

  height(row: number): number {
    return this.heights[row] ?? 0;
  }

  /** The row at this distance from the top: the first one above it, the last one below the end. */
  rowAt(y: number): number {
    if (this.firstWrongTop <= this.length) this.computeTops();
    let low = 0;
    let high = this.length - 1;
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (this.tops[middle] <= y) low = middle;
      else high = middle - 1;
    }
    return Math.max(0, low);
  }

  /** Answers whether it is another height than before. */
  setHeight(row: number, height: number): boolean {
    if (this.heights[row] === height) return false;
    this.heights[row] = height;
    this.firstWrongTop = Math.min(this.firstWrongTop, row + 1);
    return true;
  }

  splice({ row, removed, inserted }: RowSplice): void {
    const length = this.length - removed + inserted.length;
    this.makeRoomFor(length);
    this.heights.copyWithin(row + inserted.length, row + removed, this.length);
    for (let i = 0; i < inserted.length; i++) this.heights[row + i] = this.heightOf(inserted[i]);
    this.length = length;
    this.firstWrongTop = Math.min(this.firstWrongTop, row + 1);
  }

  /** After a change of width: what was measured before no longer counts. */
  estimateAgain(nodes: readonly EditorTreeNode[]): void {
    for (let row = 0; row < nodes.length; row++) {
      nodes[row].measuredHeight = 0;
      this.heights[row] = this.heightOf(nodes[row]);
    }
    this.firstWrongTop = 1;
  }

  /** Columns have one height together. */
  private heightOf(node: EditorTreeNode): number {
    const columns = columnsAround(node);
    return columns && columns !== node ? 0 : node.measuredHeight || this.estimateHeight(node);
  }

  private computeTops(): void {
    let top = this.tops[this.firstWrongTop - 1];
    for (let row = this.firstWrongTop; row <= this.length; row++) {
      top += this.heights[row - 1];
      this.tops[row] = top;
    }
    this.firstWrongTop = this.length + 1;
  }

  private makeRoomFor(length: number): void {
    if (length <= this.heights.length) return;
    const heights = new Float64Array(length * 2);
    heights.set(this.heights.subarray(0, this.length));
    const tops = new Float64Array(length * 2 + 1);
    tops.set(this.tops.subarray(0, this.length + 1));
    this.heights = heights;
    this.tops = tops;
  }
}
