import { EditorNodeType, type EditorTreeNode, isNodeWithin, placeOf } from "./editor_tree_node.ts";
import { outlineSettings } from "./needs.ts";
import type { OutlineParts } from "./outline_parts.ts";

/** More than a screen holds. */
const LINES_OPENED_FIRST = 60;

/**
 * Moving, closing and opening lines. Lines that move together are siblings next to each other. On screen when a function
 * returns, written when its promise resolves.
 */
export class LineMoves {
  constructor(private readonly parts: OutlineParts) {}

  /** Tab: below the line before them, which opens if it is closed. */
  async indent(nodes: readonly EditorTreeNode[]): Promise<void> {
    const above = siblingsOf(nodes[0])[nodes[0].nodePositionAmongstSiblings - 1];
    if (above?.nodeType !== EditorNodeType.ZIB) return;
    const { notes } = this.parts;
    const isClosed = notes.look(above.zibId, above.portalId).isCollapsed;
    const open = () => notes.setCollapsed([above.zibId], above.portalId, false);
    await this.move(nodes, above, above.childrenNodes.length, "indentZib", isClosed ? open : undefined);
  }

  /**
   * Shift+Tab: behind the line above them. The first and the last lines of a portal leave it. At the top, a to-do or list item
   * without a bullet becomes plain text.
   */
  async outdent(nodes: readonly EditorTreeNode[]): Promise<void> {
    const { notes, tree, writes } = this.parts;
    const parent = nodes[0]?.parentNode;
    const outer = parent?.parentNode;
    if (!parent || !outer) {
      const ids = nodes.filter((node) => notes.look(node.zibId, node.portalId).hasNoBullet).map((node) => node.zibId);
      if (ids.length > 0) await writes.add("outdentZib", () => notes.makePlain(ids));
      return;
    }
    if (parent.nodeType === EditorNodeType.COLUMN) return;
    let index = parent.nodePositionAmongstSiblings + 1;
    if (parent.nodeType === EditorNodeType.PORTAL) {
      const isLast = parent.childrenNodes.at(-1) === nodes.at(-1);
      if (!isLast && parent.childrenNodes[0] !== nodes[0]) return;
      if (!isLast) index--;
    }
    const last = nodes.at(-1)!;
    const following = parent.childrenNodes.slice(last.nodePositionAmongstSiblings + 1);
    const takesFollowing = outlineSettings().outdentsWithFollowing() && last.nodeType === EditorNodeType.ZIB;
    if (!takesFollowing || following.length === 0) {
      await this.move(nodes, outer, index, "outdentZib");
      return;
    }
    const { portalId } = last;
    const ids = following.map((node) => node.zibId);
    tree.patch(() => tree.move(following, last, 0));
    await this.move(nodes, outer, index, "outdentZib", async () => {
      await notes.setCollapsed([last.zibId], portalId, false);
      await notes.move(ids, { portalId }, { portalId, parentId: last.zibId });
    });
  }

  /** Up (-1) or down (1) among the siblings. */
  async shift(nodes: readonly EditorTreeNode[], delta: 1 | -1): Promise<void> {
    const parent = nodes[0]?.parentNode;
    const index = nodes[0].nodePositionAmongstSiblings + delta;
    if (!parent || index < 0 || index + nodes.length > parent.childrenNodes.length) return;
    await this.move(nodes, parent, index, "shiftZibsRelative");
  }

  /** `index` counts the siblings there without the lines that move. */
  async move(
    nodes: readonly EditorTreeNode[],
    parent: EditorTreeNode,
    index: number,
    name: string,
    alongWith?: () => Promise<void>,
  ): Promise<void> {
    const { focus, notes, sync, texts, tree, writes } = this.parts;
    // The root of a list that is stored nowhere holds nothing.
    if (!notes.exists(parent.zibId)) return;
    texts.endTyping();
    const from = { portalId: nodes[0].portalId };
    const caret = focus.caretLine;
    let moved = nodes;
    tree.patch(() => {
      moved = tree.move(nodes, parent, index);
      // In another portal the line with the caret has another node.
      const node = caret && !tree.has(caret.node) && tree.getNodeForZibAndPortal(caret.node.zibId, moved[0].portalId);
      if (node) focus.focusOn(node, caret.start, caret.end);
    });
    const ids = nodes.map((node) => node.zibId);
    const place = placeOf(moved[0]);
    await writes.add(name, async () => {
      await notes.move(ids, from, place);
      await alongWith?.();
    });
    // The notes may have refused.
    sync.recheckPlaces(ids);
  }

  /** Closes or opens a line; without a direction the one or the other. `deep` means everything below it too. */
  async toggleCollapse(node: EditorTreeNode, deep = false, direction?: "collapse" | "expand"): Promise<void> {
    const isClosed = () => this.isClosed(node) || (deep && this.linesBelow(node).some((line) => this.isClosed(line)));
    const expands = direction ? direction === "expand" : isClosed();
    await (expands ? this.expand(node, deep) : this.collapse(node, deep));
  }

  private async collapse(node: EditorTreeNode, deep: boolean): Promise<void> {
    const { focus, notes, sync, tree, writes } = this.parts;
    const isRoot = node === tree.root;
    const closing = deep || isRoot ? this.linesBelow(node).filter((line) => line.childrenNodes.length > 0) : [];
    if (!isRoot) closing.unshift(node);
    const caret = focus.node;
    const closed = closing.find((line) => line !== caret && caret && isNodeWithin(caret, line));
    if (closed) focus.focusOn(closed);
    tree.patch(() => {
      for (const line of isRoot ? node.childrenNodes : [node]) tree.remove(line.childrenNodes);
    });
    const ids = closing.map((line) => line.zibId);
    const hasSection = !isRoot && !deep && notes.look(node.zibId, node.portalId).hasNoBullet === true;
    await writes.add("collapseZib", async () => {
      if (hasSection) await notes.takeSection(node.zibId);
      await notes.setCollapsed(ids, node.portalId, true);
      if (hasSection) sync.recheckNow([node.parentNode!]);
    });
  }

  private async expand(node: EditorTreeNode, deep: boolean): Promise<void> {
    const { notes, sync, writes } = this.parts;
    await writes.add("expandZib", async () => {
      await notes.load(node.zibId, node.portalId);
      // The user sees these at once, however many there are.
      const first = deep ? this.linesBelow(node).filter((line) => this.isClosed(line)) : [];
      const opening = [node, ...first.slice(0, LINES_OPENED_FIRST)];
      const ids = opening.map((line) => line.zibId);
      await notes.setCollapsed(ids, node.portalId, false);
      sync.recheckNow(opening);
      if (deep) await notes.expandAll(node.zibId, node.portalId);
    });
  }

  private linesBelow(node: EditorTreeNode): EditorTreeNode[] {
    const { tree } = this.parts;
    const rows = tree.nodesAsList.slice(node.row + 1, tree.endRow(node));
    return rows.filter((line) => line.portalId === node.portalId && line.nodeType === EditorNodeType.ZIB);
  }

  private isClosed(node: EditorTreeNode): boolean {
    return node.childrenNodes.length === 0 && this.parts.notes.isClosed(node.zibId, node.portalId);
  }
}

function siblingsOf(node: EditorTreeNode): readonly EditorTreeNode[] {
  return node.parentNode?.childrenNodes ?? [];
}
