import { nanoid } from "nanoid";
import { RichTextElementKind, RichTextMark, type ZibElement } from "#client/records/rich_text.ts";
import { linearEditorTextToRichText } from "./items/conversion.ts";
import { goOnWithStruckWords, isBesideEnded, typeBesideEnded, typeText } from "./items/ended_marks.ts";
import { insertCardHint, insertHintToTheClosestCloze, insertMultiLineCardItemHint } from "./items/hints.ts";
import { EMPTY_ITEM_PLACEHOLDER, isTextItem, type LinearItem, nextElementId } from "./items/items.ts";
import type { LinearEditor } from "./items/linear_editor.ts";
import {
  clozeOf,
  clozeWithinSelection,
  endingMarks,
  type MarkValue,
  type ToggleMarkOptions,
  toggleMarkOnRangeLinearEditor,
} from "./items/marks.ts";
import { itemsAtRange, sliceItems } from "./items/points.ts";
import { deleteRange, insertNode, insertNodes } from "./items/transforms.ts";
import type { SelectedText } from "./needs.ts";

/** What menus, keys and popups may do to the line that holds the caret. */
export class EditorCommands {
  /** Its card goes on if the words become a cloze again. */
  private removedCloze?: { id: string; words: string };

  constructor(
    private readonly core: LinearEditor,
    private readonly field: { valueOnlyMode?: boolean; isCode?(): boolean } = {},
  ) {}

  /** Code has no formats, but a card may ask for a part of it. */
  toggleMark(mark: RichTextMark, value?: MarkValue, options?: ToggleMarkOptions): void {
    if (this.field.isCode?.() && mark !== RichTextMark.CLOZE && mark !== RichTextMark.HIGHLIGHT) return;
    // What is typed next is no part of a cloze that ends here, bold, struck or not.
    if (!endingMarks.has(mark) && isBesideEnded(this.core)) typeBesideEnded(this.core, EMPTY_ITEM_PLACEHOLDER, mark);
    toggleMarkOnRangeLinearEditor(this.core, undefined, mark, value, options);
    if (mark === RichTextMark.STRIKETHROUGH) goOnWithStruckWords(this.core);
  }

  insertText(text: string): void {
    typeText(this.core, text);
  }

  insertNodes(items: readonly LinearItem[]): void {
    this.removeSelectedText();
    insertNodes(this.core, items);
  }

  insertExistingZibReference(zibId: string, aliasId?: string): void {
    this.insertNodes([{ ...referenceTo(zibId, aliasId), elementId: nextElementId() }]);
  }

  /** The selected text gives way to a reference that shows it: make the alias from `selectedItems` first. */
  linkSelectionToZib(zibId: string, aliasId?: string): void {
    if (this.core.selection?.isCollapsed() === false) this.insertExistingZibReference(zibId, aliasId);
  }

  get selectedItems(): readonly LinearItem[] {
    return this.core.selection ? itemsAtRange(this.core, this.core.selection) : [];
  }

  /** For AI. Nothing without selected words. */
  readSelection(): SelectedText | undefined {
    const { anchor = 0, focus = 0 } = this.core.selectionOffsets() ?? {};
    const [start, end] = [Math.min(anchor, focus), Math.max(anchor, focus)];
    if (start === end) return undefined;
    const read = (from: number, to: number) => linearEditorTextToRichText(sliceItems(this.core.text, from, to));
    return { before: read(0, start), words: read(start, end), after: read(end, Number.POSITIVE_INFINITY) };
  }

  insertClozeCard(): void {
    const { core, removedCloze: removed } = this;
    const holds = (id: string) => core.text.some((item) => clozeOf(item) === id);
    const words = wordsIn(this.selectedItems);
    const selected = clozeWithinSelection(core);
    const isSame = removed && words && (words.includes(removed.words) || removed.words.includes(words));
    const id = selected ?? (isSame && !holds(removed.id) ? removed.id : newClozeId());
    this.toggleMark(RichTextMark.CLOZE, id, { toggleOffForAnyTrueyValue: true });
    this.removedCloze = selected && !holds(selected) ? { id: selected, words } : undefined;
  }

  /** Ends the front of a card here. A line has one delimiter. */
  insertCard(): void {
    if (this.core.delimiterPath >= 0) return;
    this.removeSelectedText();
    insertNode(this.core, { i: RichTextElementKind.CARD_DELIMITER, elementId: nextElementId() });
  }

  insertHintToTheClosestCloze(): void {
    insertHintToTheClosestCloze(this.core);
  }

  insertCardHint(side: "front" | "back"): void {
    insertCardHint(this.core, side, this.field.valueOnlyMode);
  }

  insertMultiLineCardItemHint(): void {
    insertMultiLineCardItemHint(this.core);
  }

  isCursorAfterDelimiter(): boolean {
    return this.core.isCursorAfterDelimiter();
  }

  private removeSelectedText(): void {
    const { selection } = this.core;
    if (selection && !selection.isCollapsed()) deleteRange(this.core, selection);
  }
}

/** What stands there besides words counts by what it holds. */
const wordsIn = (items: readonly LinearItem[]): string =>
  items
    .map((item) =>
      isTextItem(item) ? item.text : JSON.stringify({ ...item, elementId: "", [RichTextMark.CLOZE]: "" }),
    )
    .join("")
    .trim();

function referenceTo(_id: string, aliasId: string | undefined): ZibElement {
  return aliasId ? { i: RichTextElementKind.ZIB, _id, aliasId } : { i: RichTextElementKind.ZIB, _id };
}

/** Never of the form c1, c2: those are clozes within formulas. */
export function newClozeId(): string {
  return `t${nanoid(10)}`;
}
