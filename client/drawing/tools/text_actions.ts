/*
 * Reads and changes how the words of the selected items look: their alignment and their marks.
 * Both setters hand `selection.change` a function that answers the changed fields for one item, or
 * undefined for an item they don't concern. An item without text counts as an empty list, so other
 * kinds of items need no branch of their own.
 */
import { modifyMarkOnRange } from "#client/model/rich_text/marks.ts";
import { length } from "#client/model/rich_text/positions.ts";
import type { RichText, RichTextMark } from "#client/records/rich_text.ts";
import type { DrawingItem, TextItem } from "../items/drawing_item.ts";
import type { SelectionActions } from "./selection_actions.ts";

export type TextAlign = NonNullable<TextItem["textAlign"]>;

export const textOf = (item: DrawingItem): RichText => ("text" in item && item.text) || [];

/** How the words of the selected items look. */
export class TextActions {
  constructor(private readonly selection: SelectionActions) {}

  /** Those with words. */
  get items(): DrawingItem[] {
    return this.selection.items.filter((item) => textOf(item).length > 0);
  }

  /** Nothing when no item has one of its own. */
  get align(): TextAlign | undefined {
    const item = this.selection.items.find(({ type }) => type === "text" || type === "mindmap") as TextItem | undefined;
    // Only the first text or mindmap item is asked. One without a stored alignment reads as center
    // in a mindmap and left otherwise.
    return item && (item.textAlign ?? (item.type === "mindmap" ? "center" : "left"));
  }

  setAlign(textAlign: TextAlign): void {
    this.selection.change((item) => (item.type === "text" || item.type === "mindmap" ? { textAlign } : undefined));
  }

  /** Cleared when all of them have it. */
  toggleMark(mark: RichTextMark, value: number | true = true): void {
    // The mark is tried on the whole text: if the JSON stays the same, the text has it already.
    // With one of two items bold, `hasIt` is false and both become bold; the next call then clears
    // both.
    const hasIt = this.items.every((item) => {
      const text = textOf(item);
      const marked = modifyMarkOnRange(text, 0, length(text), mark, value as never);
      return JSON.stringify(marked) === JSON.stringify(text);
    });
    this.selection.change((item) => {
      const text = textOf(item);
      if (text.length === 0) return undefined;
      return { text: modifyMarkOnRange(text, 0, length(text), mark, hasIt ? false : (value as never)) };
    });
  }
}
