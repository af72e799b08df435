import { isTextItem, type LinearItem } from "../items/items.ts";
import type { LinearEditor, LinearEditorView, VisualLine } from "../items/linear_editor.ts";
import { LinearEditorSelection } from "../items/selection.ts";
import { type Decoration, decorateLine } from "./decorations.ts";
import { drawItems, leafOf, takeOverTypedItem } from "./draw_line.ts";
import { domToPoint, isStructureCorrupted, pointToDom, readLeaf } from "./line_dom.ts";
import { caretRects, measureVisualLines, nearestPointOnLine } from "./visual_lines.ts";

/** Shows a `LinearEditor` in an element and reads back what the browser does there. */
export class LineView implements LinearEditorView {
  private decorationFrame = 0;

  constructor(
    readonly element: HTMLElement,
    private readonly editor: LinearEditor,
    private readonly collectDecorations: () => Decoration[],
  ) {}

  drawText(): void {
    drawItems(this.element, this.editor.text);
    this.drawDecorations();
  }

  drawDecorations(): void {
    cancelAnimationFrame(this.decorationFrame);
    this.decorationFrame = 0;
    decorateLine(this.element, this.editor.text, this.collectDecorations());
  }

  /** After typing: the key is on screen first. */
  drawDecorationsSoon(): void {
    this.decorationFrame ||= requestAnimationFrame(() => this.drawDecorations());
  }

  dispose(): void {
    cancelAnimationFrame(this.decorationFrame);
    decorateLine(this.element, this.editor.text, []);
    // A press in another line ends this one while it still has the focus.
    for (const item of this.element.children) item.classList.remove("is-selected-item");
  }

  get hasNativeFocus(): boolean {
    return document.activeElement === this.element;
  }

  drawSelection(): void {
    const { selection, text } = this.editor;
    if (!selection || !this.hasNativeFocus) return;
    const anchor = pointToDom(this.element, text, selection.anchor);
    const focus = pointToDom(this.element, text, selection.focus);
    const native = getSelection();
    if (!anchor || !focus || !native) return;
    const isThere =
      native.anchorNode === anchor.node &&
      native.anchorOffset === anchor.offset &&
      native.focusNode === focus.node &&
      native.focusOffset === focus.offset;
    if (!isThere) native.setBaseAndExtent(anchor.node, anchor.offset, focus.node, focus.offset);
    this.drawSelectedItems();
  }

  /** The browser paints no selection over most void items. */
  drawSelectedItems(): void {
    const { selection, text } = this.editor;
    for (const [path, item] of text.entries()) {
      if (isTextItem(item)) continue;
      const isSelected = selection !== undefined && selection.start.path < path && path < selection.end.path;
      this.element.children[path]?.classList.toggle("is-selected-item", isSelected && this.hasNativeFocus);
    }
  }

  nativeSelection(): LinearEditorSelection | undefined {
    const native = getSelection();
    if (!native?.anchorNode || !native.focusNode) return undefined;
    return this.selectionOf(native.anchorNode, native.anchorOffset, native.focusNode, native.focusOffset);
  }

  selectionOf(anchor: Node, anchorOffset: number, focus: Node, focusOffset: number): LinearEditorSelection | undefined {
    const anchorPoint = domToPoint(this.element, { node: anchor, offset: anchorOffset });
    const focusPoint = domToPoint(this.element, { node: focus, offset: focusOffset });
    return anchorPoint && focusPoint && new LinearEditorSelection(anchorPoint, focusPoint);
  }

  isCorrupted(): boolean {
    return isStructureCorrupted(this.element, this.editor.text);
  }

  /** The items as the element shows them now; those whose text is the same are the same. */
  readText(): readonly LinearItem[] {
    let items = this.editor.text;
    for (const [path, item] of this.editor.text.entries()) {
      const element = this.element.children[path];
      const leaf = isTextItem(item) && element ? leafOf(element) : undefined;
      if (!leaf || !isTextItem(item)) continue;
      const text = readLeaf(element, leaf);
      if (text === item.text) continue;
      const typed = { ...item, text };
      takeOverTypedItem(element, typed);
      items = items.with(path, typed);
    }
    return items;
  }

  lineWrapDetailsForEditor(): VisualLine[] {
    return measureVisualLines(this.element);
  }

  lineNumberOfTheNativeSelection(edge: "anchor" | "focus"): number {
    const caret = this.getAccurateNativeSelectionBoundingRect(edge);
    if (!caret) return 1;
    const lines = this.lineWrapDetailsForEditor();
    const index = lines.findIndex((line) => caret.top + caret.height / 2 < line.bottom);
    return index < 0 ? Math.max(1, lines.length) : index + 1;
  }

  getAccurateNativeSelectionBoundingRect(edge: "anchor" | "focus"): DOMRect | undefined {
    const { selection, text } = this.editor;
    if (!selection) return undefined;
    const [rect, nextLine] = caretRects(this.element, text, selection[edge]);
    return nextLine && !this.isCaretAtLineEnd() ? nextLine : rect;
  }

  /**
   * Where a line wraps, one offset is two places on the screen, and only the browser knows in which the caret is. A move
   * to the line's end tells: from there it leads nowhere.
   */
  private isCaretAtLineEnd(): boolean {
    const native = getSelection();
    if (!native?.isCollapsed || !this.hasNativeFocus) return false;
    const { focusNode, focusOffset } = native;
    if (!this.moveToLineBoundary("end", false)) return true;
    native.collapse(focusNode, focusOffset);
    return false;
  }

  /** By the browser: a caret set at an offset would stand at the start of the next line instead. */
  moveToLineBoundary(boundary: "start" | "end", extend: boolean): boolean {
    const native = getSelection();
    if (!native || !this.hasNativeFocus) return false;
    const { focusNode, focusOffset } = native;
    native.modify(extend ? "extend" : "move", boundary === "end" ? "forward" : "backward", "lineboundary");
    return native.focusNode !== focusNode || native.focusOffset !== focusOffset;
  }

  getNearestHorizontalPointOnEditor(line: number, x: number) {
    const measured = this.lineWrapDetailsForEditor()[line - 1];
    return measured && nearestPointOnLine(this.element, measured, x);
  }
}
