import type { NotesPort } from "../notes/notes_port.ts";
import { DuplicatePortals } from "./duplicate_portals.ts";
import { contextBelow, drawsItself, EditorNodeType, type EditorTreeNode } from "./editor_tree_node.ts";
import type { OutlineTree } from "./outline_tree.ts";

/** The first rows are on screen after this time, whatever the length of the document. It is enough for some hundred. */
const SLICE_MS = 5;
const LONGEST_HURRY_MS = 150;

/** A node whose children are being added. */
interface Growing {
  node: EditorTreeNode;
  /** Read when its turn comes. */
  childIds?: readonly string[];
  next: number;
}

/** Adds what the notes show below nodes, in the order of the rows, in slices between which the user can go on working. */
export class TreeGrower {
  readonly duplicates: DuplicatePortals;
  /** The innermost last. */
  private readonly growing: Growing[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private waiting: (() => void)[] = [];
  /** While the document's other lines are being read. */
  private beginning?: ReadonlySet<string>;

  constructor(
    private readonly tree: OutlineTree,
    private readonly notes: NotesPort,
  ) {
    this.duplicates = new DuplicatePortals(tree);
  }

  /** They have no children yet. */
  grow(nodes: readonly EditorTreeNode[]): void {
    for (const node of nodes.toReversed()) this.growing.push({ node, next: 0 });
    this.addSlice();
  }

  /** Only these lines of the document, until `growRest`. */
  growBeginning(zibIds: ReadonlySet<string>): void {
    this.beginning = zibIds;
    this.grow([this.tree.root]);
  }

  /** The other lines come behind those that are there. */
  growRest(): void {
    this.beginning = undefined;
    this.grow(this.tree.nodesAsList.toReversed());
  }

  get isDone(): boolean {
    return this.growing.length === 0 && !this.beginning;
  }

  async whenDone(): Promise<void> {
    if (!this.isDone) await new Promise<void>((resolve) => this.waiting.push(resolve));
  }

  /** Without a pause, for somebody who reads far down and would see the document jump there. */
  growUntil(isEnough: () => boolean): void {
    const end = performance.now() + LONGEST_HURRY_MS;
    while (this.growing.length > 0 && !isEnough() && performance.now() < end) this.addSlice();
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.growing.length = 0;
    this.beginning = undefined;
    this.tellDone();
  }

  private begin(node: EditorTreeNode): void {
    const childIds = this.readChildren(node);
    if (childIds.length > 0) this.growing.push({ node, childIds, next: 0 });
  }

  readChildren(node: EditorTreeNode): readonly string[] {
    if (drawsItself(node)) return [];
    if (this.duplicates.check(node)) return [];
    const { beginning, notes, tree } = this;
    if (node.nodeType === EditorNodeType.PORTAL && notes.isFolded(node.zibId, node.portalId)) return [];
    const portalId = contextBelow(node);
    const zibIds = notes.shownChildren(node.zibId, portalId);
    return beginning && portalId === tree.rootId ? zibIds.filter((zibId) => beginning.has(zibId)) : zibIds;
  }

  private addSlice(): void {
    const end = performance.now() + SLICE_MS;
    clearTimeout(this.timer);
    this.tree.patch(() => {
      while (this.growing.length > 0) {
        // The time may be over before the first run, when the machine is busy: lines come all the same.
        this.addRun(end);
        if (performance.now() >= end) break;
      }
    });
    if (this.growing.length > 0) this.timer = setTimeout(() => this.addSlice(), 0);
    else if (this.isDone) this.tellDone();
  }

  private tellDone(): void {
    for (const resolve of this.waiting.splice(0)) resolve();
  }

  /** Rows that follow each other, as one change of the list. */
  private addRun(end: number): void {
    let growing = this.growing.at(-1)!;
    // Somebody may have closed or moved the node since the last slice.
    if (!this.tree.has(growing.node)) {
      this.growing.pop();
      return;
    }
    const row = this.tree.endRow(growing.node);
    const rows: EditorTreeNode[] = [];
    for (let steps = 1; steps % 64 !== 0 || performance.now() < end; steps++) {
      growing.childIds ??= this.readChildren(growing.node);
      if (growing.next < growing.childIds.length) {
        const child = this.addChild(growing.node, growing.childIds[growing.next++]);
        if (!child) continue;
        rows.push(child);
        this.begin(child);
        growing = this.growing.at(-1)!;
        // The same portal may come again, and has to be told apart from this one.
        if (child.nodeType === EditorNodeType.PORTAL) break;
      } else {
        const finished = this.growing.pop()!.node;
        const outer = this.growing.at(-1);
        // What the user has added behind the finished node comes before the next rows.
        if (!outer || outer.node.childrenNodes.at(-1) !== finished) break;
        growing = outer;
      }
    }
    if (rows.length > 0) this.tree.addRows(row, rows);
  }

  private addChild(node: EditorTreeNode, zibId: string): EditorTreeNode | undefined {
    const isThere = this.tree.getNodeForZibAndPortal(zibId, contextBelow(node))?.parentNode === node;
    if (isThere || !this.notes.exists(zibId)) return undefined;
    const child = this.tree.makeNode(zibId, this.notes.typeOf(zibId), node);
    child.parentNode = node;
    child.nodePositionAmongstSiblings = node.childrenNodes.length;
    node.childrenNodes.push(child);
    return child;
  }
}
