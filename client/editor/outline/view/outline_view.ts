import { whenIdleAfterPaint } from "#client/runtime/waiting/sleep.ts";
import { waitingCut } from "../pasting/waiting_cut.ts";
import { timed } from "../timing.ts";
import { columnsAround, EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { DrawnLine, LineDrawing } from "./line_drawing.ts";
import "./outline.css";
import type { OutlineTree } from "../tree/outline_tree.ts";
import type { OutlineLayout } from "./outline_layout.ts";
import { MOST_STICKY_LINES, STICKY_LINE_HEIGHT } from "./sticky_lines.ts";

/** Rows are mounted this far above and below what is in view, in parts of the window's height. */
const MARGIN = 0.4;
const FEW_ROWS = 8;
const ROOM_ABOVE = 28;
/** Toolbars float there, and nobody likes to write at the very edge. */
const ROOM_BELOW = 84;
let coveredBelow = 0;

/** In pixels from the lower edge of the window: what stays there meanwhile must not hide the line that somebody writes in. */
export function coverBelow(height: number): void {
  coveredBelow = height;
}

interface ScrollOptions {
  toMiddle?: boolean;
  /** Where on the screen the part of the line is that matters, for one that is higher than the view. */
  part?(): { top: number; bottom: number } | undefined;
}

/** What somebody reads. It holds for every width, and however high the lines above turn out to be. */
export interface PlaceInOutline {
  /** For when the line is gone. */
  scrollTop: number;
  /** `top` is its distance from the top of the view. */
  line?: { nodeId: string; top: number };
}

interface OutlineViewParts {
  /** Holds the rows and nothing else. */
  element: HTMLElement;
  scroller: HTMLElement;
  tree: OutlineTree;
  layout: OutlineLayout;
  drawing: LineDrawing;
  widthChanged(width: number): void;
  /** Stands before the lines. */
  header?: HTMLElement;
  /** Other lines may be mounted now. */
  updated?(): void;
}

/**
 * Keeps the rows around the visible part of the outline in the page. They stand in the normal flow, with gaps in place of
 * the others, so the browser moves what is below a line that grows, and holds the view where it is when a gap turns out to
 * have had the wrong height.
 */
export class OutlineView {
  private readonly lineByNode = new Map<EditorTreeNode, DrawnLine>();
  private readonly nodeByElement = new WeakMap<Element, EditorTreeNode>();
  private readonly gaps: HTMLElement[] = [];
  private readonly resizes: ResizeObserver;
  private readonly listening = new AbortController();
  /** The visible part, in pixels from the top of the outline. Read where it costs nothing, and kept for key events. */
  private viewTop = 0;
  private viewHeight = 0;
  width = 0;
  /** Of the scrolling element, as last seen: it is gone when the outline is left. */
  scrollTop = 0;
  private frame = 0;
  /** What stays in view while the width changes, however often, until somebody scrolls. */
  private held: PlaceInOutline | undefined;
  private isWidthNew = false;
  private secondLook = 0;
  /** A row whose elements must stay where they are: the caret is in them. */
  private keptNode: EditorTreeNode | undefined;
  private selected: ReadonlySet<EditorTreeNode> = new Set();

  constructor(private readonly parts: OutlineViewParts) {
    const { element, scroller } = parts;
    element.classList.add("outline");
    element.role = "tree";
    this.resizes = new ResizeObserver((entries) => this.onResize(entries));
    this.resizes.observe(scroller);
    this.resizes.observe(element);
    scroller.addEventListener("scroll", () => this.onScroll(), { passive: true, signal: this.listening.signal });
    this.width = element.clientWidth;
    this.measureView();
  }

  dispose(): void {
    this.listening.abort();
    this.resizes.disconnect();
    cancelAnimationFrame(this.frame);
    cancelAnimationFrame(this.secondLook);
    for (const line of this.lineByNode.values()) this.parts.drawing.erase(line);
    this.parts.element.replaceChildren();
  }

  lineOf(node: EditorTreeNode): DrawnLine | undefined {
    return this.lineByNode.get(node);
  }

  /** As last measured, else as guessed. */
  heightOf(node: EditorTreeNode): number {
    return node.measuredHeight || this.parts.layout.height(node.row);
  }

  /** The row that an element is part of. */
  nodeAt(target: EventTarget | null): EditorTreeNode | undefined {
    const line = target instanceof Element ? target.closest(".outline-line") : undefined;
    return line ? this.nodeByElement.get(line) : undefined;
  }

  get mountedNodes(): readonly EditorTreeNode[] {
    return [...this.lineByNode.keys()];
  }

  get element(): HTMLElement {
    return this.parts.element;
  }

  get scroller(): HTMLElement {
    return this.parts.scroller;
  }

  /** Of all lines. */
  get height(): number {
    return this.parts.layout.totalHeight;
  }

  /** The line nearest to a place on the screen. Where columns stand, also the distance from the left counts. */
  nodeNear(clientX: number, clientY: number): EditorTreeNode | undefined {
    const { element, layout, tree } = this.parts;
    const row = layout.rowAt(clientY - element.getBoundingClientRect().top);
    let node = tree.nodesAsList[Math.max(1, row)];
    while (node && node.nodeType === EditorNodeType.COLUMNS) {
      const column = node.childrenNodes.findLast((each, i) => i === 0 || this.boxOf(each).left <= clientX);
      if (!column) break;
      const lines = tree.nodesAsList.slice(column.row + 1, tree.endRow(column));
      node = lines.findLast((line, i) => i === 0 || this.boxOf(line).top <= clientY) ?? column;
    }
    return node;
  }

  private boxOf(node: EditorTreeNode): DOMRect {
    return (this.lineByNode.get(node)?.element ?? this.element).getBoundingClientRect();
  }

  /** In pixels from the top of the outline. */
  private placeOf(node: EditorTreeNode): { top: number; height: number } {
    const { layout } = this.parts;
    const columns = columnsAround(node);
    if (!columns || columns === node) return { top: layout.top(node.row), height: layout.height(node.row) };
    const { top, height } = this.boxOf(node);
    return { top: layout.top(columns.row) + top - this.boxOf(columns).top, height };
  }

  /** The line at a height in the visible part, as last measured. */
  nodeInView(y: number): EditorTreeNode | undefined {
    const { layout, tree } = this.parts;
    return tree.nodesAsList[layout.rowAt(this.viewTop + y)];
  }

  /** The line with the caret if it is in view, else the first one there. */
  get place(): PlaceInOutline {
    const { layout, tree } = this.parts;
    const { scrollTop, viewHeight, viewTop } = this;
    const caret = this.keptNode && tree.has(this.keptNode) ? this.keptNode : undefined;
    const [caretRow] = caret ? this.blockAround(caret.row) : [0];
    const isInView = layout.top(caretRow) > viewTop && layout.top(caretRow + 1) < viewTop + viewHeight;
    const node = tree.nodesAsList[caretRow > 0 && isInView ? caretRow : Math.max(1, layout.rowAt(viewTop))];
    if (scrollTop === 0 || !node) return { scrollTop };
    return { scrollTop, line: { nodeId: node._id, top: layout.top(node.row) - viewTop } };
  }

  /** A document that is still being read may not reach so far yet. */
  canShowPlace({ line, scrollTop }: PlaceInOutline): boolean {
    const { layout, tree } = this.parts;
    const node = line && tree.getNodeForNodeId(line.nodeId);
    const top = node ? layout.top(node.row) - line.top : scrollTop;
    return (!line || node !== undefined) && layout.totalHeight >= top + this.viewHeight;
  }

  showPlace({ line, scrollTop }: PlaceInOutline): void {
    const { layout, scroller, tree } = this.parts;
    const node = line && tree.getNodeForNodeId(line.nodeId);
    this.isWidthNew = false;
    if (node) {
      // Lines that were never on screen have a guessed height, so the way there is measured once they are.
      this.viewTop = layout.top(node.row) - Math.max(line.top, -layout.height(node.row));
      this.update();
      this.bringTo(node, line.top);
    } else scroller.scrollTop = scrollTop;
    this.measureView();
    this.followView();
  }

  /**
   * A row that is in the page, to this distance from the top of the view, which may have become lower than that. So may the row:
   * it never ends above the view, where a table would leave the page and come back with each look at its place.
   */
  private bringTo(node: EditorTreeNode, top: number): void {
    const view = this.scroller.getBoundingClientRect();
    const box = this.boxOf(node);
    this.scroller.scrollTop += box.top - view.top - (top < view.height ? Math.max(top, -box.height) : view.height / 2);
  }

  /** The first lines are above the visible part. */
  get isScrolled(): boolean {
    return this.viewTop > 0;
  }

  /** Those that can hold a caret, from top to bottom, but first the ones to which nothing has to scroll. */
  linesInView(): EditorTreeNode[] {
    this.measureView();
    const inView = this.mountedNodes.filter((node) => {
      const { top, height } = this.placeOf(node);
      return (
        node.nodeType === EditorNodeType.ZIB && top + height > this.viewTop && top < this.viewTop + this.viewHeight
      );
    });
    const isClear = (node: EditorTreeNode) => this.placeOf(node).top >= this.viewTop + ROOM_ABOVE + coveredAbove(node);
    inView.sort((one, other) => Number(isClear(other)) - Number(isClear(one)) || one.row - other.row);
    return inView;
  }

  placeOnScreen(node: EditorTreeNode): { top: number; height: number; textLeft: number } {
    const text = this.lineByNode.get(node)?.text.getBoundingClientRect();
    const outline = this.element.getBoundingClientRect();
    const { top, height } = this.placeOf(node);
    return { top: outline.top + top, height, textLeft: text?.left ?? outline.left };
  }

  /** Of a line that is written from right to left, the bullet and the levels are on the right too. */
  isRightToLeft(node: EditorTreeNode): boolean {
    return this.lineByNode.get(node)?.text.matches(".outline-text:dir(rtl)") ?? false;
  }

  /** Mounts the row, wherever it is, and keeps it until another one is named. */
  keep(node: EditorTreeNode | undefined): DrawnLine | undefined {
    this.keptNode = node;
    if (!node) return undefined;
    if (!this.lineByNode.has(node)) this.update();
    return this.lineByNode.get(node);
  }

  /** After a change of the layout or of the visible part. */
  update(): void {
    this.show(this.rowsToMount(MARGIN));
  }

  /** Where a key has brought a screen of new lines, those around the visible part wait until it is painted. */
  updateAfterEdit(): void {
    const { nodesAsList } = this.parts.tree;
    const rows = this.rowsToMount(MARGIN);
    const isNew = (row: number) => !this.lineByNode.has(nodesAsList[row]);
    const painted = rows.filter(isNew).length > FEW_ROWS && whenIdleAfterPaint();
    if (!painted) return void this.show(rows);
    const inView = new Set(this.rowsToMount(0));
    const isBlock = (row: number) => columnsAround(nodesAsList[row]) !== undefined;
    this.show(rows.filter((row) => inView.has(row) || !isNew(row) || isBlock(row)));
    void painted.then(() => this.listening.signal.aborted || this.update());
  }

  private show(rows: readonly number[]): void {
    timed(`drawing ${rows.length} lines`, () => this.showNow(rows));
  }

  private showNow(rows: readonly number[]): void {
    const { tree, drawing } = this.parts;
    const mounted = new Set(rows.map((row) => tree.nodesAsList[row]));
    for (const [node, line] of this.lineByNode) if (!mounted.has(node)) this.unmount(node, line);
    for (const node of mounted) {
      const line = this.lineByNode.get(node) ?? this.mount(node);
      drawing.updatePlace(line, node);
    }
    this.arrange(rows);
    this.parts.updated?.();
  }

  redraw(nodes: readonly EditorTreeNode[], isLive: (node: EditorTreeNode) => boolean): void {
    const { drawing } = this.parts;
    let areNumbersNew = false;
    for (const node of nodes) {
      const line = this.lineByNode.get(node);
      if (!line) continue;
      if (!isLive(node)) drawing.updateText(line, node);
      const wasNumbered = !!line.look?.isListItem;
      drawing.updateLook(line, node);
      drawing.updatePlace(line, node);
      areNumbersNew ||= !!line.look?.isListItem !== wasNumbered;
    }
    if (areNumbersNew) this.update();
  }

  showSelected(nodes: readonly EditorTreeNode[]): void {
    this.selected = new Set(nodes);
    this.element.classList.toggle("has-selected-lines", nodes.length > 0);
    this.markLines();
  }

  /** Other lines are selected, or cut, than before. */
  markLines(): void {
    for (const [node, line] of this.lineByNode) this.markLine(node, line);
  }

  /** With a little room around it, or in the middle of the view if it was outside. */
  scrollTo(node: EditorTreeNode, options: ScrollOptions = {}): void {
    if (this.isWidthNew) this.showHeldPlace();
    this.scrollToPlace(node, this.placeOf(node), options);
    // That was by estimated heights, and the browser may shift the view for what has come or gone above it.
    cancelAnimationFrame(this.secondLook);
    this.secondLook = requestAnimationFrame(() => {
      if (!this.parts.tree.has(node)) return;
      this.measureView();
      const box = this.lineOf(node)?.element.getBoundingClientRect();
      const place = box && { top: box.top - this.element.getBoundingClientRect().top, height: box.height };
      this.scrollToPlace(node, place ?? this.placeOf(node), options);
    });
  }

  private scrollToPlace(node: EditorTreeNode, line: { top: number; height: number }, options: ScrollOptions) {
    const { toMiddle, part } = options;
    const seen = line.height > this.viewHeight - ROOM_ABOVE - ROOM_BELOW ? part?.() : undefined;
    const top = seen ? seen.top - this.element.getBoundingClientRect().top : line.top;
    const height = seen ? seen.bottom - seen.top : line.height;
    const isOutside = top < this.viewTop || top + height > this.viewTop + this.viewHeight;
    const room = toMiddle && isOutside ? this.viewHeight / 2 : ROOM_ABOVE;
    const above = top - room - coveredAbove(node) - this.viewTop;
    const roomBelow = Math.max(room, coveredBelow, Math.min(ROOM_BELOW, this.viewHeight / 6));
    const below = top + height + roomBelow - this.viewTop - this.viewHeight;
    // The caret can be anywhere in a line that is higher than the view.
    if (above < 0 && below > 0) return;
    const by = Math.max(-this.scrollTop, above < 0 ? above : Math.min(above, Math.max(0, below)));
    if (by === 0) return;
    this.scroller.scrollTop += by;
    this.scrollTop += by;
    this.viewTop += by;
    this.followView();
  }

  scrollBy(distance: number): void {
    if (this.isWidthNew) this.showHeldPlace();
    this.scroller.scrollTop += distance;
    this.onScroll();
  }

  private onScroll(): void {
    // Measuring lays the page out. Where the view was scrolled from here, everything is known.
    if (this.scroller.scrollTop !== this.scrollTop) {
      // For lines that are wrapped anew the browser moves the view, and tells of that before it tells of the width.
      if (Math.abs(this.element.offsetWidth - this.width) > 1) this.holdPlace();
      if (this.isWidthNew) this.updateInNextFrame();
      else this.measureView();
    }
    // Until the next frame the lines stand between heights of two widths.
    if (!this.isWidthNew) this.followView();
  }

  /** After a short way there are still rows enough around the visible part. */
  private followView(): void {
    const { nodesAsList } = this.parts.tree;
    const isMounted = (row: number) => this.lineByNode.has(nodesAsList[row]);
    if (this.rowsToMount(MARGIN / 2).every(isMounted)) this.parts.updated?.();
    else this.update();
  }

  private measureView(): void {
    const { element, scroller } = this.parts;
    const view = scroller.getBoundingClientRect();
    this.viewTop = view.top - element.getBoundingClientRect().top;
    this.viewHeight = view.height;
    this.scrollTop = scroller.scrollTop;
  }

  /** Comes after the browser's layout and before it paints. */
  private onResize(entries: readonly ResizeObserverEntry[]): void {
    const { element, layout, tree } = this.parts;
    let isChanged = false;
    for (const { target, borderBoxSize } of entries) {
      const height = borderBoxSize[0].blockSize;
      const node = this.nodeByElement.get(target);
      if (node && tree.has(node) && height > 0) {
        node.measuredHeight = height;
        const columns = columnsAround(node);
        if ((!columns || columns === node) && layout.setHeight(node.row, height)) isChanged = true;
      } else if (target === element && borderBoxSize[0].inlineSize !== this.width) {
        this.holdPlace();
        this.width = borderBoxSize[0].inlineSize;
        this.parts.widthChanged(this.width);
        isChanged = true;
      } else if (target === this.parts.scroller) {
        isChanged = true;
      }
    }
    if (!isChanged) return;
    if (!this.isWidthNew) this.measureView();
    // Rows mounted here would be measured too late for this frame.
    this.updateInNextFrame();
  }

  private updateInNextFrame(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      if (this.isWidthNew) this.showHeldPlace();
      else this.update();
    });
  }

  private holdPlace(): void {
    if (this.isWidthNew) return;
    this.isWidthNew = true;
    const { scrollTop, viewTop } = this;
    // As last measured: that was with the old width. Outlines further down leave it to the one at the top.
    if (this.held?.scrollTop !== scrollTop) this.held = viewTop > 0 ? this.place : { scrollTop };
    const { line } = this.held;
    const node = line && this.parts.tree.getNodeForNodeId(line.nodeId);
    if (node && this.lineByNode.has(node)) this.bringTo(node, line.top);
  }

  private showHeldPlace(): void {
    const held = this.held!;
    if (held.line) this.showPlace(held);
    else {
      this.isWidthNew = false;
      this.measureView();
      this.update();
    }
    this.held = { ...held, scrollTop: this.scrollTop };
  }

  private rowsToMount(marginInHeights: number): number[] {
    const { layout, tree } = this.parts;
    const margin = this.viewHeight * marginInHeights;
    const [first] = this.blockAround(Math.max(1, layout.rowAt(this.viewTop - margin)));
    const [, end] = this.blockAround(layout.rowAt(this.viewTop + this.viewHeight + margin));
    const rows = rowsBetween(first, Math.min(end, tree.nodesAsList.length));
    const kept = this.keptNode && tree.has(this.keptNode) ? this.keptNode.row : 0;
    if (kept > 0 && kept < first) rows.unshift(...rowsBetween(...this.blockAround(kept)));
    if (kept >= end) rows.push(...rowsBetween(...this.blockAround(kept)));
    return rows;
  }

  /** From the first row to the one behind the last. Columns come as a whole. */
  private blockAround(row: number): [first: number, end: number] {
    const { tree } = this.parts;
    const columns = tree.nodesAsList[row] && columnsAround(tree.nodesAsList[row]);
    return columns ? [columns.row, tree.endRow(columns)] : [row, row + 1];
  }

  /** A line stands for everything below it. */
  private markLine(node: EditorTreeNode, { element }: DrawnLine): void {
    let [isSelected, isCut] = [false, false];
    for (let above: EditorTreeNode | undefined = node; above; above = above.parentNode) {
      isSelected ||= this.selected.has(above);
      isCut ||= waitingCut.hasLine(above.zibId, above.portalId);
    }
    element.classList.toggle("is-selected", isSelected);
    element.classList.toggle("is-cut", isCut);
  }

  private mount(node: EditorTreeNode): DrawnLine {
    const line = this.parts.drawing.draw(node);
    if (this.selected.size > 0 || waitingCut.marked) this.markLine(node, line);
    this.lineByNode.set(node, line);
    this.nodeByElement.set(line.element, node);
    this.resizes.observe(line.element);
    return line;
  }

  private unmount(node: EditorTreeNode, line: DrawnLine): void {
    this.lineByNode.delete(node);
    this.resizes.unobserve(line.element);
    this.parts.drawing.erase(line);
    line.element.remove();
  }

  /** The rows in order, with a gap for each stretch between them. */
  private arrange(rows: readonly number[]): void {
    const { element, layout, tree } = this.parts;
    const children: HTMLElement[] = this.parts.header ? [this.parts.header] : [];
    const childrenByColumn = new Map<EditorTreeNode, HTMLElement[]>();
    let end = 0;
    let gaps = 0;
    const addGap = (from: number, to: number) => {
      const gap = (this.gaps[gaps++] ??= makeGap());
      const height = `${layout.top(to) - layout.top(from)}px`;
      if (gap.style.height !== height) gap.style.height = height;
      children.push(gap);
    };
    for (const row of rows) {
      if (row > end) addGap(end, row);
      const node = tree.nodesAsList[row];
      if (isColumn(node)) childrenByColumn.set(node, []);
      const column = childrenByColumn.size > 0 ? columnOf(node) : undefined;
      (column ? childrenByColumn.get(column)! : children).push(this.lineByNode.get(node)!.element);
      end = row + 1;
    }
    addGap(end, tree.nodesAsList.length);
    const kept = this.keptNode && this.lineByNode.get(this.keptNode)?.element;
    const place = (parent: HTMLElement, inside: readonly HTMLElement[]) =>
      placeChildren(parent, inside, kept && inside.find((child) => child.contains(kept)));
    // What stands behind the outline may depend on it. For `:has` the browser would look at every line that comes or goes.
    element.classList.toggle("has-lines", rows.length > 0);
    place(element, children);
    for (const [column, inside] of childrenByColumn) place(this.lineByNode.get(column)!.row, inside);
  }
}

function rowsBetween(first: number, end: number): number[] {
  return Array.from({ length: Math.max(0, end - first) }, (_, i) => first + i);
}

function isColumn({ nodeType }: EditorTreeNode): boolean {
  return nodeType === EditorNodeType.COLUMNS || nodeType === EditorNodeType.COLUMN;
}

/** What a node stands in on the page, if not in the outline itself. */
function columnOf(node: EditorTreeNode): EditorTreeNode | undefined {
  let above = node.parentNode;
  while (above && !isColumn(above)) above = above.parentNode;
  return above;
}

function makeGap(): HTMLElement {
  const gap = document.createElement("div");
  gap.className = "outline-gap";
  return gap;
}

/** An element that is moved in the page loses the focus, so all others move around the fixed one. */
export function placeChildren(
  parent: HTMLElement,
  children: readonly HTMLElement[],
  fixed: HTMLElement | undefined,
): void {
  let next = parent.firstChild;
  const mustReach = fixed?.parentNode === parent && children.includes(fixed);
  for (const child of children) {
    if (child === fixed && mustReach) {
      while (next !== child) {
        const passed: ChildNode = next!;
        next = passed.nextSibling;
        passed.remove();
      }
    }
    if (child === next) next = next.nextSibling;
    else parent.insertBefore(child, next);
  }
  while (next) {
    const rest: ChildNode = next;
    next = rest.nextSibling;
    rest.remove();
  }
}

/** What the line stands in covers so much at the top of the view. */
function coveredAbove(node: EditorTreeNode): number {
  return STICKY_LINE_HEIGHT * Math.min(node.depth - 1, MOST_STICKY_LINES);
}
