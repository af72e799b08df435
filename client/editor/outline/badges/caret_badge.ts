import { failures } from "#client/runtime/needs.ts";
import type { OutlineAddition } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** A badge that stands only at the line with the caret. The line is read when the typing has come to a rest. */
export abstract class CaretBadge<Found> implements OutlineAddition {
  protected readonly element = document.createElement("span");
  private timer: ReturnType<typeof setTimeout> | undefined;
  protected node: EditorTreeNode | undefined;

  constructor(
    protected readonly outline: OutlineOnScreen,
    private readonly restMs: number,
  ) {
    this.element.className = "outline-badge";
  }

  /** Nothing for a line without the badge. */
  protected abstract read(node: EditorTreeNode): Found | undefined | Promise<Found | undefined>;
  protected abstract draw(found: Found): void;

  /** The caret has come into this line, or its text has changed. */
  follow(node: EditorTreeNode | undefined): void {
    clearTimeout(this.timer);
    if (node !== this.node) this.element.remove();
    this.node = node;
    if (!node || node.depth === 0) return;
    this.timer = setTimeout(() => {
      this.readLine(node).catch((error) => failures().report(error, "reading the line with the caret"));
    }, this.restMs);
  }

  dispose(): void {
    this.follow(undefined);
  }

  private async readLine(node: EditorTreeNode): Promise<void> {
    const found = await this.read(node);
    if (node !== this.node) return;
    if (found === undefined) return this.element.remove();
    this.draw(found);
    this.outline.view.lineOf(node)?.row.append(this.element);
  }
}
