import type { NodeIds } from "./node_ids.ts";
import type { Texts } from "./texts.ts";
import type { ReplaceColumn } from "./typed_columns.ts";

/** What a sibling without an order key sorts as. */
export const DEFAULT_ORDER_KEY = "a0";
const MAX_CACHED_PARENTS = 20_000;
/** So many changed children are put into place one by one; for more it is faster to sort all of them again. */
const MOST_PLACED_ALONE = 8;

interface OrderedChildren {
  children: readonly number[];
  /** Those that have come, gone or got another order key since. */
  changed: number[];
}

/**
 * Who stands under whom. The children of a parent form a chain in no order: they are sorted when somebody asks, and the
 * answer is kept until one of them changes.
 */
export class Forest {
  parent: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  /** The number of the order key among the siblings. */
  orderKey: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  firstChild: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  nextSibling: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private previousSibling: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private readonly ordered = new Map<number, OrderedChildren>();

  constructor(
    private readonly ids: NodeIds,
    private readonly texts: Texts,
  ) {}

  replaceColumns(replace: ReplaceColumn): void {
    this.parent = replace(this.parent);
    this.orderKey = replace(this.orderKey);
    this.firstChild = replace(this.firstChild);
    this.nextSibling = replace(this.nextSibling);
    this.previousSibling = replace(this.previousSibling);
  }

  /** 0 puts the node at the top level. */
  setParent(node: number, parent: number): void {
    const before = this.parent[node]!;
    if (before === parent) return;
    if (before !== 0) {
      const next = this.nextSibling[node]!;
      const previous = this.previousSibling[node]!;
      if (previous === 0) this.firstChild[before] = next;
      else this.nextSibling[previous] = next;
      if (next !== 0) this.previousSibling[next] = previous;
      this.childChanged(before, node);
    }
    const first = parent === 0 ? 0 : this.firstChild[parent]!;
    this.parent[node] = parent;
    this.nextSibling[node] = first;
    this.previousSibling[node] = 0;
    if (first !== 0) this.previousSibling[first] = node;
    if (parent !== 0) {
      this.firstChild[parent] = node;
      this.childChanged(parent, node);
    }
  }

  setOrderKey(node: number, key: string | undefined): void {
    const number = this.texts.numberOf(key);
    if (this.orderKey[node] === number) return;
    this.orderKey[node] = number;
    this.statusChanged(node);
  }

  /** The parent lists present children only. */
  statusChanged(node: number): void {
    this.childChanged(this.parent[node]!, node);
  }

  orderKeyOf(node: number): string | undefined {
    return this.texts.textOf(this.orderKey[node]!) || undefined;
  }

  /** The present children. Do not change the answer. */
  orderedChildren(parent: number): readonly number[] {
    const known = this.ordered.get(parent);
    if (known) {
      if (known.changed.length > 0) known.children = this.withChanged(parent, known);
      return known.children;
    }
    const children = this.inOrder(this.unorderedChildren(parent));
    if (this.ordered.size >= MAX_CACHED_PARENTS) this.ordered.clear();
    this.ordered.set(parent, { children, changed: [] });
    return children;
  }

  /** Those that pass. Where thousands change one after the other, the rest need not be sorted for each. */
  orderedChildrenThat(parent: number, test: (child: number) => boolean): number[] {
    const children: number[] = [];
    this.someChild(parent, (child) => {
      if (test(child)) children.push(child);
      return false;
    });
    return this.inOrder(children);
  }

  private inOrder(siblings: number[]): number[] {
    const keys = new Map(siblings.map((each) => [each, this.sortedAs(each)]));
    return siblings.sort((one, other) => compareOrderKeys(keys.get(one)!, keys.get(other)!) || one - other);
  }

  private childChanged(parent: number, child: number): void {
    const known = this.ordered.get(parent);
    if (known && known.changed.push(child) > MOST_PLACED_ALONE) this.ordered.delete(parent);
  }

  /** A line that moves among ten thousand is not worth sorting all of them. */
  private withChanged(parent: number, known: OrderedChildren): readonly number[] {
    const changed = new Set(known.changed.splice(0));
    const children = known.children.filter((child) => !changed.has(child));
    for (const child of changed) {
      if (this.parent[child] === parent && this.ids.isPresent(child))
        children.splice(this.placeAmong(children, child), 0, child);
    }
    return children;
  }

  private placeAmong(sorted: readonly number[], child: number): number {
    const key = this.sortedAs(child);
    let [low, high] = [0, sorted.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      const other = sorted[middle]!;
      if ((compareOrderKeys(this.sortedAs(other), key) || other - child) < 0) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  private sortedAs(child: number): string {
    return this.orderKeyOf(child) ?? DEFAULT_ORDER_KEY;
  }

  unorderedChildren(parent: number): number[] {
    const children: number[] = [];
    for (let child = this.firstChild[parent] ?? 0; child !== 0; child = this.nextSibling[child]!)
      if (this.ids.isPresent(child)) children.push(child);
    return children;
  }

  /** Stops at the first one that passes. */
  someChild(parent: number, test: (child: number) => boolean): boolean {
    for (let child = this.firstChild[parent] ?? 0; child !== 0; child = this.nextSibling[child]!)
      if (this.ids.isPresent(child) && test(child)) return true;
    return false;
  }

  hasChildren(parent: number): boolean {
    return (this.firstChild[parent] ?? 0) !== 0;
  }

  /** From the top ancestor down to the node itself. Parents that form a ring end the path at the first repetition. */
  path(node: number): number[] {
    const path: number[] = [];
    const seen = new Set<number>();
    for (let current = node; current !== 0 && !seen.has(current); current = this.parent[current] ?? 0) {
      seen.add(current);
      path.push(current);
    }
    return path.reverse();
  }
}

/** By code unit, the same in every window and in SQL. */
export function compareOrderKeys(one: string, other: string): number {
  return one < other ? -1 : one > other ? 1 : 0;
}
