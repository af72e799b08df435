import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { EditorNodeType, type EditorTreeNode, isNodeWithin } from "../tree/editor_tree_node.ts";
import type { OutlineTree } from "../tree/outline_tree.ts";

/** The lines that somebody has ticked, one by one or in runs. They need not stand beside each other, as selected ones do. */
export class ChosenLines {
  readonly isActive = new ReactiveVar<boolean>(false, Object.is, "isMobileMultiSelectModeActive");
  /** By node. A new set with every change. */
  readonly nodeIds = new ReactiveVar<ReadonlySet<string>>(new Set(), Object.is, "selectedNodeIds");
  private lastRange: readonly string[] = [];

  constructor(private readonly tree: Pick<OutlineTree, "nodesAsList" | "getNodeForNodeId" | "root">) {}

  setActive(isActive: boolean): void {
    this.isActive.set(isActive);
    this.nodeIds.set(new Set());
    this.lastRange = [];
  }

  has({ _id }: EditorTreeNode): boolean {
    return this.nodeIds.getNonReactive().has(_id);
  }

  toggle(node: EditorTreeNode): void {
    if (!this.canChoose(node)) return;
    const ids = new Set(this.nodeIds.getNonReactive());
    if (!ids.delete(node._id)) ids.add(node._id);
    this.lastRange = [];
    this.nodeIds.set(ids);
  }

  /** Ticks all lines between the two, or takes their ticks away. A range that has become shorter leaves no traces. */
  applyToRange(anchor: EditorTreeNode, target: EditorTreeNode, isChosen: boolean): void {
    const [first, last] = [anchor.row, target.row].sort((a, b) => a - b);
    const range = this.tree.nodesAsList.slice(first, last! + 1).filter((node) => this.canChoose(node));
    const rangeIds = range.map(({ _id }) => _id);
    const ids = new Set(this.nodeIds.getNonReactive());
    const set = (id: string, isOn: boolean) => (isOn ? ids.add(id) : ids.delete(id));
    for (const id of this.lastRange) if (!rangeIds.includes(id)) set(id, !isChosen);
    for (const id of rangeIds) set(id, isChosen);
    this.lastRange = rangeIds;
    this.nodeIds.set(ids);
  }

  /** The next range has nothing to do with the last one. */
  endRange(): void {
    this.lastRange = [];
  }

  chooseAll(): void {
    this.nodeIds.set(new Set(this.tree.nodesAsList.filter((node) => this.canChoose(node)).map(({ _id }) => _id)));
  }

  /** What stands below one of them goes along with it. */
  get highestNodes(): EditorTreeNode[] {
    const nodes = [...this.nodeIds.getNonReactive()].flatMap((id) => this.tree.getNodeForNodeId(id) ?? []);
    nodes.sort((a, b) => a.row - b.row);
    const highest: EditorTreeNode[] = [];
    for (const node of nodes) if (!highest.some((above) => isNodeWithin(node, above))) highest.push(node);
    return highest;
  }

  /** The first of them, with those that follow it without a gap. */
  get firstRun(): EditorTreeNode[] {
    const { highestNodes } = this;
    const [first] = highestNodes;
    const siblings = first?.parentNode?.childrenNodes.slice(first.nodePositionAmongstSiblings) ?? [];
    const end = siblings.findIndex((node) => !highestNodes.includes(node));
    return end < 0 ? siblings : siblings.slice(0, end);
  }

  /** Also portals: when all is chosen, the lines in them are not meant by themselves, as they live elsewhere. */
  private canChoose(node: EditorTreeNode): boolean {
    const { nodeType } = node;
    const holdsLines = nodeType === EditorNodeType.COLUMNS || nodeType === EditorNodeType.COLUMN;
    return !holdsLines && node !== this.tree.root;
  }
}
