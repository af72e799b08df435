import { nanoid } from "nanoid";
import { RichTextElementKind, RichTextMark, type ZibElement } from "#client/records/rich_text.ts";
import { insertCardHint, insertHintToTheClosestCloze, insertMultiLineCardItemHint } from "./hints.ts";
import { type LinearItem, nextElementId } from "./items.ts";
import type { LinearEditor } from "./linear_editor.ts";
import { type MarkValue, type ToggleMarkOptions, toggleMarkOnRangeLinearEditor } from "./marks.ts";
import { itemsAtRange } from "./points.ts";
import { deleteRange, insertNode, insertNodes, replaceSelection } from "./transforms.ts";

/** What menus, keys and popups may do to the line that holds the caret. */
export class EditorCommands {
  constructor(
    private readonly core: LinearEditor,
    private readonly field: { valueOnlyMode?: boolean } = {},
  ) {}

  toggleMark(mark: RichTextMark, value?: MarkValue, options?: ToggleMarkOptions): void {
    toggleMarkOnRangeLinearEditor(this.core, undefined, mark, value, options);
  }

  insertText(text: string): void {
    replaceSelection(this.core, text);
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

  insertClozeCard(): void {
    this.toggleMark(RichTextMark.CLOZE, newClozeId(), { toggleOffForAnyTrueyValue: true });
  }

  /** Ends the front of a card here. A line has one delimiter. */
  insertCard(): void {
    if (this.core.text.some((item) => item.i === RichTextElementKind.CARD_DELIMITER)) return;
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

function referenceTo(_id: string, aliasId: string | undefined): ZibElement {
  return aliasId ? { i: RichTextElementKind.ZIB, _id, aliasId } : { i: RichTextElementKind.ZIB, _id };
}

/** Never of the form c1, c2: those are clozes within formulas. */
export function newClozeId(): string {
  return `t${nanoid(10)}`;
}
