import { RichTextElementKind, type RichTextMarks } from "#client/records/rich_text.ts";
import {
  isTextItem,
  itemLength,
  type LinearItem,
  type LinearPoint,
  type LinearRange,
  marksOnTextItem,
} from "./items.ts";
import { normalizeText } from "./normalize_text.ts";
import { endOfText, type LinearText, offsetToPoint, pointToOffset, sliceItems } from "./points.ts";
import { LinearEditorSelection } from "./selection.ts";

export interface SetTextOptions {
  /** In points of the given items. Without it, the selection stays at its offsets. */
  selection?: LinearEditorSelection;
  /** The owner is not told: the text came from it, or this is one step of a larger edit. */
  dontOnChange?: boolean;
}

/** What the editor needs of the element that shows it. Everything is drawn before these return. */
export interface LinearEditorView {
  drawText(): void;
  drawSelection(): void;
  drawDecorations(): void;
  /** Answers whether the caret moved. */
  moveToLineBoundary(boundary: "start" | "end", extend: boolean): boolean;
  lineWrapDetailsForEditor(): VisualLine[];
  /** Counted from 1. */
  lineNumberOfTheNativeSelection(edge: "anchor" | "focus"): number;
  getAccurateNativeSelectionBoundingRect(edge: "anchor" | "focus"): DOMRect | undefined;
  getNearestHorizontalPointOnEditor(line: number, x: number): LinearPoint | undefined;
}

/** A line as it is wrapped on the screen. */
export interface VisualLine {
  top: number;
  bottom: number;
}

/**
 * The text of one line while it is edited, and the selection in it. Knows no element: `transforms.ts` and `marks.ts`
 * change it, a view shows it.
 */
export class LinearEditor implements LinearText {
  text: readonly LinearItem[];
  private selected?: LinearEditorSelection;
  view?: LinearEditorView;
  /** Ids of the texts with which clozes and the like end. What is typed behind them is no part of them. */
  readonly endedItems = new Set<string>();
  /** The same for struck words. A cloze or a link may end among words that are struck while they are written. */
  readonly endedStruck = new Set<string>();
  /** The item in which something was deleted last, until the caret goes elsewhere. */
  correctedId: string | undefined;
  /** May take a deletion over by answering true. */
  onDelete?: (range: LinearRange) => boolean;

  constructor(
    text: readonly LinearItem[],
    private readonly told: { textChanged(): void } = { textChanged() {} },
  ) {
    this.text = normalizeText(text).items;
  }

  /** Changed by `setSelection` alone, which has the caret stand in a text. */
  get selection(): LinearEditorSelection | undefined {
    return this.selected;
  }

  setText(given: readonly LinearItem[], { selection, dontOnChange }: SetTextOptions = {}): void {
    const { items, place } = normalizeText(given);
    const kept = selection ? undefined : this.selectionOffsets();
    this.text = items;
    if (selection) this.selected = this.settle(place(selection.anchor), place(selection.focus));
    else if (kept) this.selected = this.selectionAt(kept.anchor, kept.focus);
    this.view?.drawText();
    this.view?.drawSelection();
    if (!dontOnChange) this.onChange();
  }

  /** Takes over what the element already shows: the road of ordinary typing. Call `onChange` when the selection is known too. */
  forceSetTextFromExternalState(items: readonly LinearItem[]): void {
    this.text = items;
  }

  onChange(): void {
    this.told.textChanged();
  }

  setSelection(selection: LinearEditorSelection | undefined): void {
    this.selected = selection && this.settle(selection.anchor, selection.focus);
    this.view?.drawSelection();
  }

  /** The selection between two absolute offsets; those past the end mean the end. */
  selectionAt(anchor: number, focus = anchor): LinearEditorSelection {
    const anchorPoint = offsetToPoint(this, anchor);
    return new LinearEditorSelection(anchorPoint, focus === anchor ? anchorPoint : offsetToPoint(this, focus));
  }

  /** What the browser has selected. */
  captureBrowserSelection({ anchor, focus }: LinearEditorSelection): void {
    this.selected = this.settle(anchor, focus);
  }

  /**
   * The caret always stands in a text: beside a void item, in the one next to it. The end of one item and the start of the
   * next are one place, so between them nothing is selected.
   */
  private settle(...edges: [anchor: LinearPoint, focus: LinearPoint]): LinearEditorSelection {
    const [anchor, focus] = edges.map(({ path, offset }) => {
      const item = this.text[path];
      if (isTextItem(item)) return { path, offset: Math.min(offset, item.text.length) };
      return offset > 0 ? { path: path + 1, offset: 0 } : { path: path - 1, offset: itemLength(this.text[path - 1]) };
    });
    const isSamePlace = anchor.path !== focus.path && pointToOffset(this, anchor) === pointToOffset(this, focus);
    return new LinearEditorSelection(isSamePlace ? focus : anchor, focus);
  }

  selectionOffsets(): { anchor: number; focus: number } | undefined {
    if (!this.selection) return undefined;
    const { anchor, focus } = this.selection;
    return { anchor: pointToOffset(this, anchor), focus: pointToOffset(this, focus) };
  }

  get length(): number {
    return pointToOffset(this, endOfText(this));
  }

  /** The characters before the caret; void items have none. */
  charBeforeSelection(count = 1): string {
    if (!this.selection) return "";
    const caret = pointToOffset(this, this.selection.start);
    return sliceItems(this.text, Math.max(0, caret - count), caret)
      .map((item) => (isTextItem(item) ? item.text : ""))
      .join("");
  }

  /** The marks that a typed character would take. */
  activeMarksAtLocation(): RichTextMarks {
    const item = this.selection && this.text[this.selection.anchor.path];
    return item && isTextItem(item) ? marksOnTextItem(item) : {};
  }

  /** Where the front of the card ends; -1 in a line that is no card. */
  get delimiterPath(): number {
    return this.text.findIndex((item) => item.i === RichTextElementKind.CARD_DELIMITER);
  }

  isCursorAfterDelimiter(): boolean {
    if (!this.selection) return false;
    const delimiter = this.delimiterPath;
    return delimiter >= 0 && this.selection.focus.path > delimiter;
  }

  rerenderDecorations(): void {
    this.view?.drawDecorations();
  }
}
