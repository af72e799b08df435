import { EditorNodeType, type EditorTreeNode } from "./editor_tree_node.ts";
import type { OutlineTree } from "./outline_tree.ts";

/**
 * A portal can show a line in which another portal stands, also itself. Its lines are in an outline once: the caret could
 * not tell two of them apart. Further nodes of it stay closed.
 */
export class DuplicatePortals {
  private readonly closed = new Set<EditorTreeNode>();

  constructor(private readonly tree: OutlineTree) {}

  /** Answers whether the node has to stay without children, and notes in it why. */
  check(node: EditorTreeNode): boolean {
    if (node.nodeType !== EditorNodeType.PORTAL) return false;
    node.associatedDuplicateNodeId = node.childrenNodes.length > 0 ? undefined : this.originalOf(node)?._id;
    if (node.associatedDuplicateNodeId) this.closed.add(node);
    return node.associatedDuplicateNodeId !== undefined;
  }

  /** Those that may open now: the other one has gone. */
  takeFreed(): EditorTreeNode[] {
    const freed = [...this.closed].filter((node) => !this.tree.has(node) || !this.originalOf(node));
    for (const node of freed) this.closed.delete(node);
    return freed.filter((node) => this.tree.has(node));
  }

  private originalOf(node: EditorTreeNode): EditorTreeNode | undefined {
    return this.tree.nodesOf(node.zibId).find((other) => other !== node && other.childrenNodes.length > 0);
  }
}
