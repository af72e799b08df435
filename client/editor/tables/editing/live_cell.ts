import { formulaEditing } from "#client/editor/formulas/formula_editing.ts";
import { imageActions, pictureActions } from "#client/editor/images/image_actions.ts";
import { typingShortcuts } from "#client/editor/line/input/typing_shortcuts.ts";
import { storedSelectionOffsets } from "#client/editor/line/items/conversion.ts";
import { type LineEditor, mountLineEditor } from "#client/editor/line/line_editor.ts";
import type { LineEditorInputs, LinePaste } from "#client/editor/line/line_inputs.ts";
import type { Brought, TextPlace } from "#client/editor/line/text_place.ts";
import { markUnasked } from "#client/editor/outline/badges/unasked_clozes.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { noteTyping } from "#client/editor/outline/editing/undo_focus.ts";
import { commandKeys, outlineLinePlugins, outlineSettings } from "#client/editor/outline/needs.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import { pasteIntoCell } from "#client/editor/outline/pasting/paste_into_cell.ts";
import { pasteAs, pasteKindOfKey } from "#client/editor/outline/pasting/paste_kinds.ts";
import { pastePluginsFor } from "#client/editor/outline/pasting/paste_plugins.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { END_OF_TEXT } from "#client/records/focus_id.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { CellPlace } from "../cell_places.ts";

export interface LiveCellOptions {
  place: CellPlace;
  element: HTMLElement;
  field: "key" | "value";
  type: FieldType;
  /** The typing began by a letter on the selected cell: arrow keys go on to other cells at once. */
  isReplacing: boolean;
  /** Asked again with each edit: undo may have taken the cell's note away. */
  textId(): string;
  /** Keys that belong to the table. */
  onKeyDown(event: KeyboardEvent): boolean;
  onLeave(direction: "up" | "down" | "back" | "forward"): boolean;
  onPaste(paste: LinePaste): boolean;
  /** Several names were pasted. Answers whether they have a place. */
  onNames(names: readonly RichText[]): Promise<boolean>;
}

const heldByHeader: ReadonlySet<Brought> = new Set(["picture", "reference"]);
/** Numbers and addresses are words, and their row can have a tag. */
const heldByOthers: ReadonlySet<Brought> = new Set(["tag"]);
const heldByType: { readonly [Type in FieldType]?: ReadonlySet<Brought> } = {
  [FieldType.TITLE]: new Set(["picture", "reference", "tag"]),
  [FieldType.TEXT]: new Set(["picture", "reference", "tag", "lines"]),
  /** Lines below the row are no part of it. */
  [FieldType.DEFINITION]: new Set(["picture", "reference", "tag"]),
  /** Whoever has typed its name may paste it behind. */
  [FieldType.IMAGE]: new Set(["picture", "tag"]),
};

/** The one cell that is typed in. */
export class LiveCell {
  readonly editor: LineEditor;
  private zibId: string;
  private version = 0;

  constructor(
    private readonly outline: HierarchyEditorTreeController,
    private readonly node: EditorTreeNode,
    readonly options: LiveCellOptions,
  ) {
    this.zibId = options.textId();
    outline.texts.cacheOf(this.zibId);
    this.editor = mountLineEditor(options.element, this.inputs());
    markUnasked(options.element, findZib(outline, this.zibId)?.[ZibFieldKeys.DISABLED_CLOZE_IDS] ?? []);
    outline.focus.editor = this.editor;
  }

  /** The stored text has changed, perhaps under what is typed and not written yet: both stay. */
  takeStoredText(): void {
    this.followNote();
    this.outline.texts.cacheOf(this.zibId).takeStored();
    this.takeText();
  }

  /** Undo or redo has changed the text, and the caret goes to where that was. */
  showUndone(): void {
    this.takeStoredText();
    const { focus = END_OF_TEXT } = this.outline.focus.props ?? {};
    this.editor.focus({ anchor: focus, focus });
  }

  /** Code has changed a text. The next key must not bring the one before back. */
  takeEditedText(zibId: string): void {
    if (zibId === this.zibId) this.takeText();
  }

  private takeText(): void {
    this.version++;
    this.editor.update(this.inputs());
  }

  dispose(): void {
    const { focus, texts } = this.outline;
    if (focus.editor === this.editor) focus.editor = undefined;
    this.editor.dispose();
    texts.release(this.zibId);
  }

  /** In the header there are columns only, and no row: the first is the tag of the table, which has to stay as it is. */
  private get textPlace(): TextPlace {
    const { field, place, type } = this.options;
    const isHeader = field === "key" && (this.zibId !== place.rowId || place.rowId === place.columnId);
    return {
      text: {
        noteId: () => {
          this.followNote();
          return this.zibId;
        },
        half: field,
      },
      ...(field === "key" && !isHeader && { note: place.rowId }),
      ...(!isHeader && { cell: place }),
      document: this.outline.documentId,
      ...(field === "key" && { fillDown: (names) => this.options.onNames(names) }),
      holds: isHeader ? heldByHeader : (heldByType[type] ?? heldByOthers),
    };
  }

  /** Numbers, addresses and names of columns are no texts to learn. */
  private get holdsClozes(): boolean {
    const { cell, holds } = this.textPlace;
    return holds.has("reference") && cell !== undefined;
  }

  private noteCaret(): void {
    const offsets = this.editor.core.selectionOffsets();
    if (offsets) this.outline.focus.caretMoved(offsets.anchor, offsets.focus);
  }

  private onKeyDown(event: KeyboardEvent): boolean {
    // The browser announces a moved caret late, and undo is to come back to this place.
    this.noteCaret();
    const pasteKind = pasteKindOfKey(event);
    if (pasteKind) void pasteAs(pasteKind, this.outline);
    return pasteKind !== undefined || this.options.onKeyDown(event) || commandKeys().run(event, this.outline);
  }

  private followNote(): void {
    const zibId = this.options.textId();
    if (zibId === this.zibId) return;
    this.outline.texts.release(this.zibId);
    this.outline.texts.cacheOf(zibId);
    this.zibId = zibId;
  }

  private inputs(): LineEditorInputs {
    const { outline, node, options } = this;
    const { field } = options;
    const signs = outlineSettings().clozeSigns;
    return {
      text: outline.texts.textOf(this.zibId)[field] ?? [],
      externalTextUpdateVersion: this.version,
      setText: (richText) => {
        this.followNote();
        noteTyping(this.zibId, storedSelectionOffsets(this.editor.core));
        // The other half of the line stays as it is.
        const { key, value } = outline.texts.textOf(this.zibId);
        // A row without a definition is no card.
        const isCleared = richText.length === 0 && this.zibId === options.place.rowId;
        const own = isCleared ? { key } : { key, value: richText };
        const text = field === "value" ? own : { key: richText, ...(value && { value }) };
        outline.texts.cacheOf(this.zibId).edit(text, this.editor.isComposing, this.editor.isInWord);
        outline.onTyped();
      },
      contextZibId: this.zibId,
      place: this.textPlace,
      readOnly: outline.readOnly,
      fieldType: options.type,
      valueOnlyMode: field === "value",
      keyOnlyMode: field === "key",
      // Features may say there what can be done with an empty one.
      ...(field === "value" && { cell: options.place, placeholder: "" }),
      plugins: [
        formulaEditing,
        ...pastePluginsFor(outline),
        pictureActions,
        imageActions,
        ...(this.holdsClozes ? [typingShortcuts(signs)] : []),
        ...(outlineLinePlugins().pluginsFor(node, outline) ?? []),
        // Behind the lists at the caret, which have these keys while they are open.
        () => ({ onKeyDown: (event) => this.onKeyDown(event) }),
      ],
      tryMergeWithRelative: () => {},
      onLeave: (direction) => options.onLeave(direction),
      onPaste: (paste) => !outline.readOnly && (options.onPaste(paste) || pasteIntoCell(paste, outline, this.editor)),
      history: outline,
      endTyping: () => outline.texts.endTyping(),
      forceClearSurroundingCaches: () => outline.writes.whenIdle().then(() => outline.texts.flush(this.zibId)),
      onSelectionChange: () => this.noteCaret(),
      focus: {
        isInFocus: () => outline.focus.editor === this.editor,
        getOffsets: () => this.editor.core.selectionOffsets(),
        mayLeave: () => outline.focus.editor !== this.editor,
      },
    };
  }
}
