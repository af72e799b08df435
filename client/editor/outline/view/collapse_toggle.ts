import { translate } from "#client/runtime/translate.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "./outline_view.ts";

/** The one arrow that opens and closes lines. It stands beside the line under the pointer, if there is something below. */
export class CollapseToggle {
  private readonly button = document.createElement("button");
  /** The line under the pointer. */
  private node: EditorTreeNode | undefined;

  constructor(
    private readonly view: OutlineView,
    /** Of a table or a live list. Nothing for what can't be folded. */
    private readonly isFolded: (node: EditorTreeNode) => boolean | undefined,
    toggle: (node: EditorTreeNode, event: MouseEvent) => void,
  ) {
    this.button.className = "outline-toggle";
    this.button.type = "button";
    this.button.tabIndex = -1;
    // The caret stays where it is.
    this.button.addEventListener("pointerdown", (event) => event.preventDefault());
    this.button.addEventListener("click", (event) => this.node && toggle(this.node, event));
  }

  /** Its line may have been opened or closed by a key, or have other children. */
  update(): void {
    this.showAt(this.node);
  }

  showAt(node: EditorTreeNode | undefined): void {
    // What a portal shows is open, but for a live list.
    const isFolded = node && node.nodeType !== EditorNodeType.ZIB ? this.isFolded(node) : undefined;
    const canClose = node?.nodeType === EditorNodeType.ZIB || isFolded !== undefined;
    const line = node && canClose ? this.view.lineOf(node) : undefined;
    const hasChildren =
      isFolded !== undefined || line?.row.classList.contains("has-children") || (node && this.hasSection(node));
    this.node = node;
    if (!line || !hasChildren) {
      this.button.remove();
      return;
    }
    const isCollapsed = isFolded ?? line.look?.isCollapsed === true;
    if (this.button.ariaExpanded !== String(!isCollapsed)) {
      this.button.ariaLabel = isCollapsed ? translate("Expand") : translate("Collapse");
      this.button.ariaExpanded = String(!isCollapsed);
    }
    if (this.button.parentElement !== line.row) line.row.prepend(this.button);
  }

  /** Where bullets are hidden, a heading stands for what follows it, up to the next one like it. */
  private hasSection(node: EditorTreeNode): boolean {
    const next = node.parentNode?.childrenNodes[node.nodePositionAmongstSiblings + 1];
    const look = this.view.lineOf(node)?.look;
    const following = next && this.view.lineOf(next)?.look;
    if (!look?.headingLevel || !look.hasNoBullet || !following) return false;
    return (following.headingLevel ?? Number.POSITIVE_INFINITY) > look.headingLevel;
  }
}
