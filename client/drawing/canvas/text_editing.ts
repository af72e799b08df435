import { OWN_LINES } from "#client/editor/clipboard/copied_lines.ts";
import { copiedNoteId } from "#client/editor/clipboard/copied_note.ts";
import { wordsOfPaste } from "#client/editor/clipboard/pasted_words.ts";
import { formulaEditing } from "#client/editor/formulas/formula_editing.ts";
import { type LineEditor, mountLineEditor } from "#client/editor/line/line_editor.ts";
import type { LinePaste } from "#client/editor/line/line_inputs.ts";
import { isImagePaste } from "#client/editor/outline/pasting/image_paste.ts";
import { leaveCutOf } from "#client/editor/outline/pasting/line_clipboard.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { clamp, type DCClientPoint } from "../items/points.ts";
import type { ItemLayers } from "../render/item_layers.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import { diffItems } from "../store/item_diffs.ts";
import { moveItems, removeItems } from "../store/item_operations.ts";
import type { DrawingUndoRedoModule } from "../store/undo_redo.ts";
import { CANVAS_CONTROL, isOnCanvasControl } from "./pointer_input.ts";

/** Above and below the words in a shape, together. */
const SHAPE_PADDING = 16;

interface TextEditingOptions {
  store: DrawingCanvasStore;
  undoRedo: DrawingUndoRedoModule;
  layers: ItemLayers;
  /** The keys go back there. */
  canvas: HTMLElement;
  knowledgeBaseId: string;
  /** The lines of a mind map take no words. */
  isMindMapLine(itemId: string): boolean;
  /** In the text that is being written, or beside its words. */
  onClick(event: MouseEvent): void;
  /** Among the words there is no room for it. */
  pasteImage(image: File): void;
}

interface EditedText {
  before: DrawingItem;
  editor: LineEditor;
  element: HTMLElement;
  listening: AbortController;
}

/** Writing in a text box, a node or a shape. The line editor works in the very element that shows the text. */
export class TextEditing {
  /** The item with the caret. */
  readonly editedId = new ReactiveVar<string | undefined>(undefined, Object.is, "editedCanvasText");
  private edited?: EditedText;
  private readonly stopListening: () => void;

  constructor(private readonly options: TextEditingOptions) {
    this.stopListening = options.store.subscribe((change) => {
      // Two windows that measure a text differently would answer each other for ever.
      if (!change.isFromStorage) this.fitHeights([...change.addedItemIds, ...change.updatedItemIds]);
    });
  }

  dispose(): void {
    this.finish();
    this.stopListening();
  }

  get editor(): LineEditor | undefined {
    return this.edited?.editor;
  }

  /** With all of its text selected, or the caret where the pointer is. Answers whether the item takes text. */
  edit(item: DrawingItem, at?: DCClientPoint): boolean {
    const { canvas, layers, store, isMindMapLine, onClick } = this.options;
    if (!takesText(item) || isMindMapLine(item._id)) return false;
    this.finish();
    store.selectItems([item._id]);
    const view = layers.showSelected(item._id);
    if (!view) return false;
    const { text: element } = view;
    view.isEditing = true;
    element.setAttribute(CANVAS_CONTROL, "");
    const text = item.text ?? [];
    const editor = mountLineEditor(element, {
      text,
      setText: (changed) => this.take(item._id, changed),
      place: { holds: new Set() },
      plugins: [formulaEditing, (line) => ({ pasteData: (paste) => this.paste(line, paste) })],
    });
    const listening = new AbortController();
    const { signal } = listening;
    // A formula is written in a popup, and the words go on behind it. The canvas may stand in another one.
    const isInPopup = ({ relatedTarget }: FocusEvent) =>
      (relatedTarget as Element | null)?.closest("[role=dialog]")?.contains(element) === false;
    // Whoever looks something up in another window goes on writing afterwards: the browser gives the caret back.
    const isOnlyAway = (event: FocusEvent) => document.activeElement === element || isInPopup(event);
    element.addEventListener("blur", (event) => isOnlyAway(event) || this.finish(), { signal });
    // Before the line editor: Enter ends a node, as everywhere in mind maps.
    const isEnd = ({ key, shiftKey, isComposing }: KeyboardEvent) =>
      !isComposing &&
      (key === "Escape" || (item.type === "mindmap" && !shiftKey && (key === "Enter" || key === "Tab")));
    const onKeyDown = (event: KeyboardEvent) => (isEnd(event) ? this.leave(event) : this.format(event));
    element.addEventListener("keydown", onKeyDown, { signal, capture: true });
    element.addEventListener("click", onClick, { signal });
    // Behind the tap of a finger, the browser sends a press of the mouse, which would take the caret out of the new text again.
    const keepCaret = (event: MouseEvent) => isOnCanvasControl(event) || event.preventDefault();
    canvas.addEventListener("mousedown", keepCaret, { signal });
    this.edited = { before: item, editor, element, listening };
    this.editedId.set(item._id);
    const length = RichTextStore.length(text);
    editor.focus(at ? undefined : { anchor: 0, focus: length });
    if (at) placeCaret(element, at);
    return true;
  }

  /** Whoever has drawn a box or an arrow goes on typing: with one selected, letters are written in it rather than choosing tools. */
  onKeyDown({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    const { store } = this.options;
    const [id, ...others] = store.getSelectedItemIds();
    const item = others.length === 0 ? store.getItem(id ?? "") : undefined;
    if (!item || ctrlKey || metaKey || altKey) return false;
    const isLetter = /^[\p{L}\p{N}]$/u.test(key) && ["mindmap", "shape", "arrow"].includes(item.type);
    if ((!isLetter && key !== "Enter") || !this.edit(item)) return false;
    const end = RichTextStore.length(takesText(item) ? item.text : []);
    this.editor!.focus({ anchor: end, focus: end });
    if (isLetter) this.editor!.commands.insertText(key);
    return true;
  }

  /** Presses in what is being written set its caret. With another tool in hand they are for that, also beside the words. */
  takePresses(areTaken: boolean): void {
    this.edited?.element.toggleAttribute(CANVAS_CONTROL, areTaken);
  }

  finish(): void {
    const { edited } = this;
    if (!edited) return;
    this.edited = undefined;
    this.editedId.set(undefined);
    const { store, undoRedo, layers } = this.options;
    const { _id } = edited.before;
    edited.listening.abort();
    edited.editor.dispose();
    edited.element.removeAttribute(CANVAS_CONTROL);
    const view = layers.viewOf(_id);
    if (view) view.isEditing = false;
    const now = store.getItem(_id);
    if (!now) return;
    store.recordDiff(diffItems(edited.before, now));
    if (now.type === "text" && RichTextStore.empty(RichTextStore.trim(now.text))) removeItems(store, [_id]);
    // Arrows go on to its edges.
    else if (now.type !== "mindmap" && now.height !== edited.before.height)
      moveItems(store, new Set([_id]), { x: 0, y: 0 });
    undoRedo.closeStep();
  }

  /** Notes and lines come as their words, a picture as an item of its own. */
  private paste(line: LineEditor, paste: LinePaste): boolean {
    const { canvas, knowledgeBaseId, pasteImage } = this.options;
    if (isImagePaste(paste)) {
      this.finish();
      // Undo would go on in the notes.
      canvas.focus({ preventScroll: true });
      paste.files.forEach(pasteImage);
      return true;
    }
    leaveCutOf(paste);
    if (!copiedNoteId(paste) && !paste.html.includes(OWN_LINES)) return false;
    void holdingKeys(async () => {
      const words = await wordsOfPaste(paste, knowledgeBaseId);
      if (!line.isDisposed) line.commands.insertText(words);
    });
    return true;
  }

  private format(event: KeyboardEvent): void {
    const mark = { b: RichTextMark.BOLD, i: RichTextMark.ITALIC, u: RichTextMark.UNDERLINE }[letterOfKey(event) ?? ""];
    if (!mark || event.altKey || event.shiftKey || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    event.stopPropagation();
    this.editor?.commands.toggleMark(mark);
  }

  private leave(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const { canvas, store } = this.options;
    const type = this.edited?.before.type;
    canvas.focus({ preventScroll: true });
    // With a box still selected, the key that chooses the tool for the next one would be written in it.
    if (event.key === "Escape" && (type === "shape" || type === "arrow")) store.selectItems([]);
    // The next node begins where this one ends.
    if (event.key === "Tab") canvas.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
  }

  /** All that is typed until the caret leaves is one step. */
  private take(id: string, text: RichText): void {
    const { store } = this.options;
    store.withoutDiffTracking(() => store.updateItem(id, { text }));
  }

  private fitHeights(ids: readonly string[]): void {
    const { store } = this.options;
    const fitted = ids.flatMap((_id) => {
      const height = this.fittingHeight(store.getItem(_id));
      return height ? [{ _id, height }] : [];
    });
    if (fitted.length > 0) store.withoutDiffTracking(() => store.updateItems(fitted));
  }

  /**
   * A text box is as high as its words, whatever has changed them or its width. A shape grows around the words while they are typed, and
   * keeps its height otherwise.
   */
  private fittingHeight(item: DrawingItem | undefined): number | undefined {
    const height = item && this.options.layers.viewOf(item._id)?.text.offsetHeight;
    if (!height || item.type === "text") return height;
    const isTypedIn = item.type === "shape" && item._id === this.edited?.before._id;
    return isTypedIn ? Math.max(item.height, height + SHAPE_PADDING) : undefined;
  }
}

function takesText(item: DrawingItem): item is Extract<DrawingItem, { text?: RichText }> {
  return !item.occlusionCard && ["text", "mindmap", "shape", "arrow", "group"].includes(item.type);
}

/** A press beside the words, as in a large shape, means the nearest ones. */
function placeCaret(element: HTMLElement, { clientX, clientY }: DCClientPoint): void {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  const range = document.caretRangeFromPoint(clamp(clientX, left + 1, right - 1), clamp(clientY, top + 1, bottom - 1));
  if (range && element.contains(range.startContainer))
    getSelection()?.setBaseAndExtent(range.startContainer, range.startOffset, range.startContainer, range.startOffset);
}
