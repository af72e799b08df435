import { timed } from "../timing.ts";
import {
  contextBelow,
  createNode,
  EditorNodeType,
  type EditorTreeNode,
  isNodeWithin,
  nodesInOrder,
} from "./editor_tree_node.ts";

/** Of one call. With more, a list is joined from copies of its parts, which leaves twice the garbage. */
const MOST_ARGUMENTS = 1000;

/** Rows that took the place of others. */
export interface RowSplice {
  row: number;
  removed: number;
  inserted: readonly EditorTreeNode[];
}

export interface TreeListener {
  /** Comes before any later splice, with the tree in the state that the splice has left. */
  rowsChanged(splice: RowSplice): void;
  /** A patch is complete. */
  treeChanged(): void;
}

/**
 * The outline as it is on screen: the nodes as a tree and as a list of rows. An edit patches it within the key event and is
 * written to the notes afterwards; changes of the notes that it does not show yet arrive as patches too.
 */
export class OutlineTree {
  readonly root: EditorTreeNode;
  /** Never changed in place: a new list for each change. */
  nodesAsList: readonly EditorTreeNode[];
  private readonly firstNodeByZibId = new Map<string, EditorTreeNode>();
  private openPatches = 0;

  constructor(
    readonly rootId: string,
    private readonly listener: TreeListener,
  ) {
    this.root = createNode(rootId, EditorNodeType.ZIB, rootId, rootId);
    this.root.row = 0;
    this.nodesAsList = [this.root];
    this.firstNodeByZibId.set(rootId, this.root);
  }

  getNodeForZibAndPortal(zibId: string | undefined, portalId: string | undefined): EditorTreeNode | undefined {
    return this.nodesOf(zibId).find((node) => node.portalId === portalId);
  }

  getNodeForNodeId(nodeId: string): EditorTreeNode | undefined {
    return this.nodesOf(nodeId.split("@", 1)[0]).find((node) => node._id === nodeId);
  }

  nodesOf(zibId: string | undefined): EditorTreeNode[] {
    const nodes: EditorTreeNode[] = [];
    let node = zibId === undefined ? undefined : this.firstNodeByZibId.get(zibId);
    for (; node; node = node.nextOfSameZib) nodes.push(node);
    return nodes;
  }

  has(node: EditorTreeNode): boolean {
    return this.nodesAsList[node.row] === node;
  }

  /** The line so many rows above (negative) or below the one of a Zib. */
  getNodeAtZibIndexOffset(zibId: string, portalId: string, offset: number): EditorTreeNode | undefined {
    const node = this.getNodeForZibAndPortal(zibId, portalId);
    return node && this.nodesAsList[node.row + offset];
  }

  /** The row after the last one below the node. */
  endRow(node: EditorTreeNode): number {
    let row = node.row + 1;
    while (row < this.nodesAsList.length && this.nodesAsList[row].depth > node.depth) row++;
    return row;
  }

  /** A node that stands nowhere yet. */
  makeNode(zibId: string, type: EditorNodeType, parent: EditorTreeNode): EditorTreeNode {
    const portalId = contextBelow(parent);
    const id = portalId === this.rootId ? zibId : `${zibId}@${portalId}`;
    const copies = this.nodesOf(zibId).filter((node) => node.portalId === portalId).length;
    return createNode(copies === 0 ? id : `${id}@${copies}`, type, zibId, portalId);
  }

  /** Groups changes: whoever shows the tree hears of them once, when the outermost call ends. */
  patch(change: () => void): void {
    if (this.openPatches === 0) timed("a change", () => this.patchNow(change));
    else this.patchNow(change);
  }

  private patchNow(change: () => void): void {
    this.openPatches++;
    try {
      change();
    } finally {
      if (--this.openPatches === 0) this.listener.treeChanged();
    }
  }

  insert(nodes: readonly EditorTreeNode[], parent: EditorTreeNode, index: number): void {
    this.spliceChildren(parent, index, 0, nodes);
  }

  /** Siblings that stand next to each other, with everything below them. */
  remove(nodes: readonly EditorTreeNode[]): void {
    const [first] = nodes;
    if (first?.parentNode) this.spliceChildren(first.parentNode, first.nodePositionAmongstSiblings, nodes.length, []);
  }

  /** Closes all lines directly below a node, in two changes of the list however many they are. */
  closeChildrenOf(parent: EditorTreeNode): void {
    const children = parent.childrenNodes;
    this.patch(() => {
      this.remove(children);
      for (const child of children) if (child.nodeType === EditorNodeType.ZIB) child.childrenNodes = [];
      this.insert(children, parent, 0);
    });
  }

  /**
   * The index counts the new siblings without the nodes that move. Answers the nodes there: in another portal the lines have
   * others than before.
   */
  move(nodes: readonly EditorTreeNode[], parent: EditorTreeNode, index: number): readonly EditorTreeNode[] {
    if (nodes.some((node) => isNodeWithin(parent, node))) throw new Error("A line cannot stand below itself");
    let moved = nodes;
    this.patch(() => {
      this.remove(nodes);
      if (nodes[0].portalId !== contextBelow(parent)) moved = nodes.map((node) => this.copyFor(parent, node));
      this.insert(moved, parent, index);
    });
    return moved;
  }

  /** Nodes that are taken out and put back here keep what stands below them. */
  spliceChildren(parent: EditorTreeNode, index: number, deleted: number, inserted: readonly EditorTreeNode[]): void {
    if (deleted === 0 && inserted.length === 0) return;
    const siblings = parent.childrenNodes;
    const at = Math.max(0, Math.min(index, siblings.length));
    const row = at < siblings.length ? siblings[at].row : this.endRow(parent);
    const removed = siblings.slice(at, at + deleted);
    const removedRows = removed.length === 0 ? 0 : this.endRow(removed.at(-1)!) - row;
    this.forgetRows(row, row + removedRows);
    for (const node of removed) node.parentNode = undefined;

    parent.childrenNodes = siblings.slice(0, at).concat(inserted, siblings.slice(at + deleted));
    for (let i = at; i < parent.childrenNodes.length; i++) parent.childrenNodes[i].nodePositionAmongstSiblings = i;
    for (const node of inserted) node.parentNode = parent;
    this.spliceRows({ row, removed: removedRows, inserted: nodesInOrder(inserted) });
  }

  /**
   * Takes in nodes whose parents have them among their children already: one list change for many parents. They follow
   * each other, starting at the row.
   */
  addRows(row: number, inserted: readonly EditorTreeNode[]): void {
    this.spliceRows({ row, removed: 0, inserted });
  }

  private copyFor(parent: EditorTreeNode, node: EditorTreeNode): EditorTreeNode {
    const copy = this.makeNode(node.zibId, node.nodeType, parent);
    copy.childrenNodes =
      node.nodeType === EditorNodeType.PORTAL
        ? node.childrenNodes
        : node.childrenNodes.map((child, i) =>
            Object.assign(this.copyFor(parent, child), { nodePositionAmongstSiblings: i }),
          );
    for (const child of copy.childrenNodes) child.parentNode = copy;
    return copy;
  }

  private spliceRows(splice: RowSplice): void {
    const { row, removed, inserted } = splice;
    const before = this.nodesAsList;
    this.nodesAsList =
      inserted.length <= MOST_ARGUMENTS
        ? before.toSpliced(row, removed, ...inserted)
        : before.slice(0, row).concat(inserted, before.slice(row + removed));
    for (const node of inserted) {
      node.depth = node.parentNode!.depth + 1;
      this.remember(node);
    }
    const end = removed === inserted.length ? row + removed : this.nodesAsList.length;
    for (let i = row; i < end; i++) this.nodesAsList[i].row = i;
    this.patch(() => this.listener.rowsChanged(splice));
  }

  private remember(node: EditorTreeNode): void {
    const first = this.firstNodeByZibId.get(node.zibId);
    node.nextOfSameZib = first?.nextOfSameZib;
    if (first) first.nextOfSameZib = node;
    else this.firstNodeByZibId.set(node.zibId, node);
  }

  /** Where most rows go, it is quicker to learn the others anew. */
  private forgetRows(first: number, end: number): void {
    const rows = this.nodesAsList;
    if (end - first < rows.length * 0.75) {
      for (let row = first; row < end; row++) this.forget(rows[row]);
      return;
    }
    this.firstNodeByZibId.clear();
    for (const node of rows) {
      node.nextOfSameZib = undefined;
      if (node.row < first || node.row >= end) this.remember(node);
      else node.row = -1;
    }
  }

  private forget(node: EditorTreeNode): void {
    node.row = -1;
    const first = this.firstNodeByZibId.get(node.zibId);
    if (first === node) {
      if (node.nextOfSameZib) this.firstNodeByZibId.set(node.zibId, node.nextOfSameZib);
      else this.firstNodeByZibId.delete(node.zibId);
    } else {
      let previous = first;
      while (previous && previous.nextOfSameZib !== node) previous = previous.nextOfSameZib;
      if (previous) previous.nextOfSameZib = node.nextOfSameZib;
    }
    node.nextOfSameZib = undefined;
  }
}
