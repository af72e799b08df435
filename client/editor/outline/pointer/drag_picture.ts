import { type EditorTreeNode, nodesInOrder } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "../view/outline_view.ts";

/** Enough to know them by. */
const MOST_LINES = 6;

/** What the pointer carries while lines are dragged: a copy of them, as far as they are on screen. */
export class DragPicture {
  private readonly element = document.createElement("div");

  constructor(nodes: readonly EditorTreeNode[], view: OutlineView) {
    this.element.className = "outline outline-drag-picture";
    const lines = nodesInOrder(nodes).map((node) => view.lineOf(node)?.element);
    const indent = Number(view.lineOf(nodes[0])?.element.style.getPropertyValue("--indent"));
    for (const line of lines.filter((each) => each !== undefined).slice(0, MOST_LINES)) {
      const copy = line.cloneNode(true) as HTMLElement;
      delete copy.dataset.nodeId;
      copy.classList.remove("is-selected");
      // The first bullet hangs at the pointer, however deep its line stands.
      copy.style.setProperty("--indent", String(Number(copy.style.getPropertyValue("--indent")) - (indent || 0)));
      for (const button of copy.querySelectorAll("button")) button.remove();
      copy.querySelector("[contenteditable=true]")?.removeAttribute("contenteditable");
      this.element.append(copy);
    }
    this.element.style.maxWidth = `${view.width}px`;
    document.body.append(this.element);
  }

  moveTo(x: number, y: number): void {
    this.element.style.transform = `translate(${x + 8}px, ${y + 8}px)`;
  }

  remove(): void {
    this.element.remove();
  }
}
