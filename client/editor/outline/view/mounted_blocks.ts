import { failures } from "#client/runtime/needs.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { embeddedQueues, type OutlineBlock, outlineBlocks } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import { drawsItself, EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";

interface MountedBlock {
  element: HTMLElement;
  /** Once it has loaded. */
  block?: OutlineBlock;
  /** The note to lead to then. */
  wanted?: string;
}

/** The blocks in view that draw themselves. */
export class MountedBlocks {
  private readonly mounted = new Map<EditorTreeNode, MountedBlock>();
  private readonly drawing = new Set<Promise<void>>();

  constructor(
    private readonly outline: OutlineOnScreen,
    private readonly leave: (node: EditorTreeNode, direction: 1 | -1, left: number) => boolean,
  ) {
    outline.signal.addEventListener("abort", () => {
      for (const node of [...this.mounted.keys()]) this.remove(node);
    });
  }

  blockOf(node: EditorTreeNode | undefined): OutlineBlock | undefined {
    return node && this.mounted.get(node)?.block;
  }

  /** Until those on the page have their own heights, and the rows around them are mounted. Answers whether one had to be drawn. */
  async whenDrawn(): Promise<boolean> {
    const drawing = [...this.drawing];
    await Promise.all(drawing);
    if (drawing.length > 0) await afterNextPaint();
    return drawing.length > 0;
  }

  /** Leads the user to a note in a block that has a row on the page. */
  show(node: EditorTreeNode, zibId: string): void {
    this.update();
    const mounted = this.mounted.get(node);
    if (mounted?.block) mounted.block.show(zibId);
    else if (mounted) mounted.wanted = zibId;
  }

  update(): void {
    const { view } = this.outline;
    const present = new Set<EditorTreeNode>();
    for (const node of view.mountedNodes) {
      if (!drawsItself(node)) continue;
      const element = view.lineOf(node)!.row;
      present.add(node);
      if (this.mounted.get(node)?.element === element) this.mounted.get(node)!.block?.update();
      else this.mount(node, element);
    }
    for (const node of this.mounted.keys()) if (!present.has(node)) this.remove(node);
  }

  private mount(node: EditorTreeNode, element: HTMLElement): void {
    this.remove(node);
    const mounted: MountedBlock = { element };
    this.mounted.set(node, mounted);
    const leave = (direction: "up" | "down", left: number) => this.leave(node, direction === "down" ? 1 : -1, left);
    const blocks = node.nodeType === EditorNodeType.QUEUE ? embeddedQueues() : outlineBlocks();
    // Until it has drawn itself it is empty. With that height other rows would be mounted, and this one perhaps not.
    const { style } = this.outline.view.lineOf(node)!.element;
    style.minHeight = `${this.outline.view.heightOf(node)}px`;
    const drawing = blocks
      .draw({ element, node, outline: this.outline, leave })
      .then((block) => {
        if (this.mounted.get(node) !== mounted) {
          block.dispose();
          return;
        }
        mounted.block = block;
        if (mounted.wanted) block.show(mounted.wanted);
      })
      .catch((error) => failures().report(error, "drawing a block"))
      .finally(() => {
        style.minHeight = "";
        this.drawing.delete(drawing);
      });
    this.drawing.add(drawing);
  }

  private remove(node: EditorTreeNode): void {
    const mounted = this.mounted.get(node);
    this.mounted.delete(node);
    mounted?.block?.dispose();
  }
}
