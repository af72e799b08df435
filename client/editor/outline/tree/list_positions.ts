import type { NotesPort } from "../notes/notes_port.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";

/** The numbers of list items. They count from 1 again after every line that is none. */
export class ListPositions {
  private readonly positionByNode = new Map<EditorTreeNode, number>();

  constructor(private readonly notes: Pick<NotesPort, "isNumbered">) {}

  /** To be called after each change of the tree. */
  forget(): void {
    this.positionByNode.clear();
  }

  positionOf(node: EditorTreeNode): number | undefined {
    const siblings = node.parentNode?.childrenNodes ?? [];
    let first = node.nodePositionAmongstSiblings;
    while (first >= 0 && !this.positionByNode.has(siblings[first]) && this.notes.isNumbered(siblings[first].zibId))
      first--;
    let position = this.positionByNode.get(siblings[first]) ?? 0;
    for (let i = first + 1; i <= node.nodePositionAmongstSiblings; i++)
      this.positionByNode.set(siblings[i], ++position);
    return this.positionByNode.get(node);
  }

  /** How many lists the item stands in, one within the other. */
  depthOf(node: EditorTreeNode): number {
    let depth = 0;
    for (
      let item: EditorTreeNode | undefined = node;
      item && this.notes.isNumbered(item.zibId);
      item = item.parentNode
    ) {
      depth++;
    }
    return depth;
  }
}
