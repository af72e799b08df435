import { renderLine } from "../../line/view/draw_line.ts";
import type { TypedTexts } from "../notes/typed_texts.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";

export const MOST_STICKY_LINES = 3;
export const STICKY_LINE_HEIGHT = 28;

interface StickyLinesOptions {
  scroller: HTMLElement;
  texts: TypedTexts;
  /** The line at a height in the view. */
  nodeAt(y: number): EditorTreeNode | undefined;
  open(node: EditorTreeNode): void;
}

/** Keeps at the top of the view what the first lines in it stand in, once that has scrolled away. */
export class StickyLines {
  readonly element = document.createElement("div");
  private shown: readonly EditorTreeNode[] = [];

  constructor(private readonly options: StickyLinesOptions) {
    this.element.className = "outline-sticky";
    // The browser would leave the padding of the scrolling element free.
    this.element.style.top = `-${getComputedStyle(options.scroller).paddingTop}`;
    // The caret stays where it is until the line is chosen.
    this.element.addEventListener("pointerdown", (event) => event.stopPropagation());
    this.element.addEventListener("click", (event) => {
      event.stopPropagation();
      const line = (event.target as Element).closest(".outline-sticky-line");
      const node = this.shown[[...this.element.children].indexOf(line!)];
      if (node) this.options.open(node);
    });
  }

  update(isScrolled: boolean): void {
    const nodes = isScrolled ? this.nodesToShow() : [];
    if (nodes.length === this.shown.length && nodes.every((node, i) => node === this.shown[i])) return;
    this.shown = nodes;
    this.element.replaceChildren(...nodes.map((node) => this.draw(node)));
  }

  /** Each one shown covers a line, and counts only if it leads to the line below it. */
  private nodesToShow(): readonly EditorTreeNode[] {
    for (let count = 0; count <= MOST_STICKY_LINES; count++) {
      const above = linesAbove(this.options.nodeAt(count * STICKY_LINE_HEIGHT));
      if (above.length <= count || count === MOST_STICKY_LINES) return above.slice(0, count);
    }
    return [];
  }

  private draw(node: EditorTreeNode): HTMLElement {
    const line = document.createElement("div");
    line.className = "outline-sticky-line";
    line.style.setProperty("--indent", String(node.depth - 1));
    renderLine(line, this.options.texts.richTextOf(node.zibId));
    return line;
  }
}

/** The outermost first. A portal has no text of its own. */
function linesAbove(node: EditorTreeNode | undefined): EditorTreeNode[] {
  const above: EditorTreeNode[] = [];
  for (let line = node?.parentNode; line && line.depth > 0; line = line.parentNode) {
    if (line.nodeType === EditorNodeType.ZIB) above.unshift(line);
  }
  return above;
}
