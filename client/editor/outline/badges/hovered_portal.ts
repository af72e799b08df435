import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "../view/outline_view.ts";

/** Marks the heading of the portal under the pointer. A style sheet cannot: its rows are siblings of the heading. */
export class HoveredPortal {
  private heading: HTMLElement | undefined;

  constructor(private readonly view: OutlineView) {}

  follow(node: EditorTreeNode | undefined): void {
    let portal = node;
    while (portal && portal.nodeType !== EditorNodeType.PORTAL) portal = portal.parentNode;
    const heading = portal && this.view.lineOf(portal)?.row;
    if (heading === this.heading) return;
    this.heading?.removeAttribute("data-portal-hovered");
    heading?.setAttribute("data-portal-hovered", "");
    this.heading = heading;
  }
}
