/*
 * Connects the text editor of one line with the outline around it. What is typed goes through
 * `setText` into the line's text cache, and changes from outside come back as fresh inputs with a
 * higher version. Keys are tried here for selecting, code rows, caret jumps and pasting before
 * they reach the outline's commands. The current editor is shared through `outline.focus.editor`,
 * which the constructor sets, and `dispose` has to be called to clear it and to release the cached
 * text.
 */
import type { RichText } from "#client/records/rich_text.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { formulaEditing } from "../../formulas/formula_editing.ts";
import { imageActions, pictureActions } from "../../images/image_actions.ts";
import { shiftCodeRows } from "../../line/input/code_rows.ts";
import { isInCode, typingShortcuts } from "../../line/input/typing_shortcuts.ts";
import { storedSelectionOffsets } from "../../line/items/conversion.ts";
import { makeDelete } from "../../line/items/transforms.ts";
import { type LineEditor, mountLineEditor } from "../../line/line_editor.ts";
import type { LineEditorInputs, LineEditorPlugin } from "../../line/line_inputs.ts";
import { lineTextOf } from "../../line/line_text.ts";
import type { ZibTextCache } from "../../line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { noteTyping } from "../editing/undo_focus.ts";
import { commandKeys, outlineLinePlugins, outlineSettings } from "../needs.ts";
import { findZib } from "../notes/zib_notes.ts";
import { pasteAs, pasteKindOfKey } from "../pasting/paste_kinds.ts";
import { pastePluginsFor } from "../pasting/paste_plugins.ts";
import { waitingCut } from "../pasting/waiting_cut.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { CaretMoves } from "./caret_moves.ts";
import { isSelectAllKey } from "./selection_keys.ts";

export interface LiveLineOptions {
  element: HTMLElement;
  /** What the line asks for while it is empty. That changes with what the line is. */
  placeholder(): string;
  caretMoves: CaretMoves;
}

/** The one line that can be typed in: the editor on its element, its text cache, and what its keys do in the outline. */
export class LiveLine {
  readonly editor: LineEditor;
  private readonly cache: ZibTextCache;
  /**
   * Rises only when code changes the text, never by typing, and goes to the editor as
   * `externalTextUpdateVersion`.
   */
  private version = 0;

  constructor(
    readonly node: EditorTreeNode,
    private readonly outline: HierarchyEditorTreeController,
    private readonly options: LiveLineOptions,
  ) {
    // Has to be there before `inputs()` runs, which reads the current text from it at once.
    this.cache = outline.texts.cacheOf(node.zibId);
    this.editor = mountLineEditor(options.element, this.inputs());
    this.cache.editorCommands = this.editor.commands;
    outline.focus.editor = this.editor;
  }

  /** The text was changed by code. */
  takeText(): void {
    this.version++;
    this.editor.update(this.inputs());
  }

  /** The stored text has changed. */
  takeStoredText(): void {
    // The version rises only if the cache reports that it took something over; otherwise the
    // editor is left alone.
    if (this.cache.takeStored()) this.takeText();
  }

  showPlaceholder(): void {
    const { element, placeholder } = this.options;
    element.dataset.placeholder = placeholder();
  }

  /** The element stays, as a static line. */
  dispose(): void {
    const { focus, texts } = this.outline;
    // Another line may have gone live already. Its editor must stay registered when this one goes.
    if (focus.editor === this.editor) focus.editor = undefined;
    this.editor.dispose();
    texts.release(this.node.zibId);
  }

  private inputs(): LineEditorInputs {
    const { outline, node, options, cache } = this;
    return {
      text: cache.getCurrentRichText(),
      externalTextUpdateVersion: this.version,
      setText: (richText: RichText) => {
        // Comes before the cache takes the edit, while the outline's focus still holds the caret
        // from before the change. Typing two letters at offset 3 notes 3 as the beginning with the
        // first letter; the second keeps that beginning and only moves the end from 4 to 5. Undo
        // then returns to 3, and redo to 5.
        noteTyping(node.zibId, storedSelectionOffsets(this.editor.core));
        cache.edit(lineTextOf(richText), this.editor.isComposing, this.editor.isInWord);
        outline.onTyped();
      },
      contextZibId: node.zibId,
      place: outline.placeOf(node),
      placeholder: options.placeholder(),
      readOnly: outline.readOnly,
      spellCheck: this.isCode ? false : undefined,
      plugins: [
        formulaEditing,
        ...pastePluginsFor(outline, node),
        pictureActions,
        imageActions,
        typingShortcuts({
          onSelectDelimiter: (delimiter) => outline.edits.markAsCard(node, delimiter),
          hasNoBullet: () => outline.notes.look(node.zibId, node.portalId).hasNoBullet === true,
          onSetNoBullet: () => this.bringBulletBack(),
          ...outlineSettings().clozeSigns,
        }),
        ...(outlineLinePlugins().pluginsFor(node, outline) ?? []),
        () => this.keys(),
      ],
      // Asked anew at each call, whereas `spellCheck` above keeps its value until the inputs are
      // next handed over.
      isCode: () => this.isCode,
      onPressedEnter: ({ altKey }) => this.pressEnter(altKey),
      tryMergeWithRelative: (offset) => outline.mergeOnBackspace(offset),
      onLeave: (direction, left) => {
        // Down and forward lead to the next line, the other directions to the one before. Only
        // vertical moves need `left`, because a horizontal one enters at the start or the end of a
        // text.
        const step = direction === "down" || direction === "forward" ? 1 : -1;
        if (direction === "back" || direction === "forward") return options.caretMoves.moveFocusHorizontal(node, step);
        return options.caretMoves.moveFocusVertical(node, step, left);
      },
      onPaste: (paste) => !outline.readOnly && !isInCode(this.editor) && outline.clipboard.paste(paste),
      history: outline,
      endTyping: () => this.endTyping(),
      captureLinearEditorDebugState: outlineSettings().logsTyping?.()
        ? (state, name) => console.debug(name, state)
        : undefined,
      // The edit that moves the caret away may write this text too, and both are one step for undo.
      forceClearSurroundingCaches: () => outline.writes.whenIdle().then(() => cache.flush()),
      onSelectionChange: () => this.noteCaret(),
      focus: {
        // While whole lines are selected, the text does not count as focused even though its node
        // still is the focus, and `mayLeave` lets the focus go.
        isInFocus: () => outline.focus.node === node && outline.focus.selectedNodes.length === 0,
        getOffsets: () => this.editor.core.selectionOffsets(),
        mayLeave: () => outline.focus.selectedNodes.length > 0,
      },
    };
  }

  /** Undo is to come back to where the caret is now, behind the signs. */
  private endTyping(): void {
    // Must come first: the next typing takes its beginning from the outline's focus, which would
    // otherwise still hold an older caret.
    this.noteCaret();
    this.outline.texts.endTyping();
  }

  private bringBulletBack(): void {
    const { notes, writes } = this.outline;
    void recordUsage("bulletedListInNoBulletDocument");
    void writes.add("setNoBullet", () => notes.showBullet(this.node.zibId));
  }

  private get isCode(): boolean {
    return this.outline.notes.isCode(this.node.zibId);
  }

  /** In code it goes on in the same line; a second one at its end leads out. A drawing opens, as by a click on its bullet. */
  private pressEnter(withAlt: boolean): void {
    const { editor, node, outline } = this;
    // The root is left out, so Enter in it never opens a drawing.
    const zib = node === outline.tree.root ? undefined : findZib(outline, node.zibId);
    if (zib?.isDrawing()) return void zib.zoomIntoZib();
    const { core, commands } = editor;
    // Without a selection this is false, and Enter in code then simply adds a row.
    const isAtEnd = core.selectionOffsets()?.focus === core.length;
    const isAfterEmptyRow = isAtEnd && core.charBeforeSelection() === "\n";
    // With the code "ab" and the caret at 2, Enter makes "ab\n" with the caret at 3. A second
    // Enter finds the caret at the end behind "\n" and falls through: that "\n" is deleted, "ab"
    // remains, and the outline handles the key. An empty row in the middle does not lead out,
    // since the caret is not at the end there. Alt skips the new row anywhere.
    if (this.isCode && !withAlt && !isAfterEmptyRow) {
      commands.insertText("\n");
      return;
    }
    if (this.isCode && isAfterEmptyRow) makeDelete(core, -1);
    outline.onPressedEnter({ split: withAlt || !outlineSettings().splitsOnlyWithAlt() });
  }

  private keys(): LineEditorPlugin {
    const { outline } = this;
    return {
      onKeyDown: (event) => {
        // The browser announces a moved caret late, often behind the next letter, and undo is to come back to this place.
        this.noteCaret();
        const isExpanding = event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey;
        // Only from the outermost row does the selection grow to whole lines. In a text wrapped
        // into three rows, Shift+ArrowDown does so in row 3, while in rows 1 and 2 it is passed
        // on.
        if (isExpanding && event.key === "ArrowUp" && this.isAtEdge("first")) return this.selectLine(-1);
        if (isExpanding && event.key === "ArrowDown" && this.isAtEdge("last")) return this.selectLine(1);
        if (isSelectAllKey(event) && this.isAllSelected()) return this.selectAllLines();
        // Does not end the handling, so a command bound to Escape still gets its turn.
        if (event.key === "Escape") waitingCut.clear();
        // Stands before the command lookup, which would otherwise get Tab first. Elsewhere than in
        // code it goes on to there.
        if (event.key === "Tab" && this.isCode && !event.ctrlKey && !event.altKey && !event.metaKey) {
          shiftCodeRows(this.editor.core, event.shiftKey ? -1 : 1);
          return true;
        }
        if (this.jump(event)) return true;
        const pasteKind = pasteKindOfKey(event);
        if (pasteKind) void pasteAs(pasteKind, outline);
        // A paste counts as handled at once, without waiting for its outcome.
        return pasteKind !== undefined || commandKeys().run(event, outline);
      },
    };
  }

  private jump({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean {
    const { caretMoves } = this.options;
    if (altKey || shiftKey) return false;
    // Home and End need Ctrl or Meta here; alone they are passed on. The page keys are the reverse
    // and work only without a modifier.
    if (ctrlKey || metaKey) return (key === "Home" || key === "End") && caretMoves.moveToEdge(key === "End" ? 1 : -1);
    if (key !== "PageUp" && key !== "PageDown") return false;
    const { element, view } = this.editor;
    // Where the selection has no rectangle, the whole line stands in for the caret, and its middle
    // becomes the height to move from.
    const caret = view.getAccurateNativeSelectionBoundingRect("focus") ?? element.getBoundingClientRect();
    return caretMoves.moveByPage(this.node, key === "PageDown" ? 1 : -1, caret);
  }

  private noteCaret(): void {
    const offsets = this.editor.core.selectionOffsets();
    // Without a selection, the place noted last stays valid.
    if (offsets) this.outline.focus.caretMoved(offsets.anchor, offsets.focus);
  }

  private isAtEdge(edge: "first" | "last"): boolean {
    const { view } = this.editor;
    const line = view.lineNumberOfTheNativeSelection("focus");
    // Rows are counted from 1 as they are wrapped on screen, so the last one's number equals their
    // count.
    return line === (edge === "first" ? 1 : view.lineWrapDetailsForEditor().length);
  }

  private selectLine(direction: 1 | -1): boolean {
    this.outline.selection.expandSelectionRelative(direction);
    return true;
  }

  private isAllSelected(): boolean {
    const { core } = this.editor;
    const { anchor, focus } = core.selectionOffsets() ?? { anchor: 0, focus: 0 };
    // The distance is taken without its sign, because a selection may run backwards: anchor 5 and
    // focus 0 cover a text of length 5. An empty line counts as fully selected, so there the first
    // press already selects beyond it.
    return Math.abs(anchor - focus) === core.length;
  }

  /** The first press has selected the text of the line. */
  private selectAllLines(): boolean {
    this.outline.selection.globalCtrlASelectAll();
    return true;
  }
}
