import type { Forest } from "./forest.ts";
import type { NodeIds } from "./node_ids.ts";

/** Moving a larger subtree makes the next question number the forest anew. */
const MAX_MOVED = 500;
const MAX_LOOSE = 5_000;

/** The positions of a node and of everything below it. */
export interface Range {
  from: number;
  to: number;
}

/**
 * The forest numbered depth first, so that "is it below D" is a test of one number and a whole deck is one range. The
 * node at place n has position 2n. Numbering a million nodes takes a quarter of a second, so a few nodes that were added
 * or moved since stay loose: they share position 2n + 1 below the parent that they came to.
 */
export class Preorder {
  position: Uint32Array<ArrayBuffer> = new Uint32Array(0);
  /** The last position of the subtree, 0 for loose nodes. */
  private end: Uint32Array<ArrayBuffer> = new Uint32Array(0);
  private nodeAt: Uint32Array<ArrayBuffer> = new Uint32Array(0);
  private loose: number[] = [];
  private isCurrent = false;
  /** Rises with each numbering: positions of an earlier one mean nothing any more. */
  numbering = 0;

  constructor(
    private readonly forest: Forest,
    private readonly ids: NodeIds,
  ) {}

  get length(): number {
    return 2 * this.nodeAt.length + 2;
  }

  parentChanged(node: number): void {
    if (!this.isCurrent) return;
    const { parent, firstChild, nextSibling } = this.forest;
    const moved = [node];
    for (let index = 0; index < moved.length && moved.length <= MAX_MOVED; index++)
      for (let child = firstChild[moved[index]!]!; child !== 0; child = nextSibling[child]!) moved.push(child);
    const isBeyond = Math.max(node, parent[node]!) >= this.position.length;
    if (isBeyond || moved.length > MAX_MOVED || this.loose.length + moved.length > MAX_LOOSE) {
      this.forget();
      return;
    }
    for (const each of moved) {
      const above = parent[each]!;
      this.position[each] = above === 0 ? 0 : this.position[above]! | 1;
      this.end[each] = 0;
      this.loose.push(each);
    }
  }

  forget(): void {
    this.isCurrent = false;
    this.loose = [];
  }

  /** Whether every node has a position. */
  get isComplete(): boolean {
    return this.isCurrent && this.position.length >= this.forest.parent.length;
  }

  ensure(): void {
    if (!this.isComplete) this.number();
  }

  /** Placed since the last numbering, so that it has no range of its own. */
  isLoose(node: number): boolean {
    return !this.end[node];
  }

  /** With the node's own position first. */
  rangeOf(node: number): Range {
    this.ensure();
    if (this.isLoose(node)) this.number();
    return { from: this.position[node]!, to: this.end[node]! };
  }

  /** The nodes in a range, in no order. */
  forEachIn({ from, to }: Range, visit: (node: number) => void): void {
    for (let place = (from + 1) >> 1; place <= to >> 1; place++) {
      const node = this.nodeAt[place]!;
      if (this.position[node] === 2 * place) visit(node);
    }
    for (const node of new Set(this.loose)) {
      const position = this.position[node]!;
      if (!this.end[node] && position >= from && position <= to) visit(node);
    }
  }

  private number(): void {
    const { parent, firstChild, nextSibling } = this.forest;
    const position = new Uint32Array(parent.length);
    const end = new Uint32Array(parent.length);
    const nodeAt = new Uint32Array(this.ids.last + 1);
    let place = 0;

    const firstUnnumbered = (sibling: number) => {
      let node = sibling;
      while (node !== 0 && position[node] !== 0) node = nextSibling[node]!;
      return node;
    };
    const numberSubtree = (root: number) => {
      let node = root;
      while (true) {
        position[node] = 2 * ++place;
        nodeAt[place] = node;
        const child = firstUnnumbered(firstChild[node]!);
        if (child !== 0) {
          node = child;
          continue;
        }
        while (true) {
          end[node] = 2 * place + 1;
          if (node === root) return;
          const sibling = firstUnnumbered(nextSibling[node]!);
          if (sibling !== 0) {
            node = sibling;
            break;
          }
          node = parent[node]!;
        }
      }
    };

    for (let node = 1; node <= this.ids.last; node++)
      if (parent[node] === 0 && this.ids.isUsed(node)) numberSubtree(node);
    // What is left has no top: its parents form a ring.
    for (let node = 1; node <= this.ids.last; node++)
      if (position[node] === 0 && this.ids.isUsed(node)) numberSubtree(node);

    this.position = position;
    this.end = end;
    this.nodeAt = nodeAt;
    this.loose = [];
    this.isCurrent = true;
    this.numbering++;
  }
}
