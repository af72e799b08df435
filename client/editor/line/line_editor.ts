import { dequal } from "dequal";
import { followChange } from "#client/model/rich_text/merged_texts.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { EditorCommands } from "./editor_commands.ts";
import { listenToClipboard } from "./input/clipboard.ts";
import { Composition } from "./input/composition.ts";
import { handleKeyDown } from "./input/keys.ts";
import { LineHistory } from "./input/line_history.ts";
import { handleBeforeInput } from "./input/typing.ts";
import { itemsAroundSearch, linearEditorTextToRichText, richTextToLinearEditorText } from "./items/conversion.ts";
import { endClozes } from "./items/ended_marks.ts";
import { enterHintAt } from "./items/hints.ts";
import { isTextItem, isWorkInProgress } from "./items/items.ts";
import { LinearEditor, type VisualLine } from "./items/linear_editor.ts";
import { dropEmptyMarks } from "./items/marks.ts";
import { keepKnownItems, normalizeText } from "./items/normalize_text.ts";
import { endOfText } from "./items/points.ts";
import { LinearEditorSelection } from "./items/selection.ts";
import { setSelectionOffset } from "./items/transforms.ts";
import type { LineEditorInputs, LineEditorPlugin } from "./line_inputs.ts";
import type { Decoration } from "./view/decorations.ts";
import { renderLine } from "./view/draw_line.ts";
import { invalidTextDecorations } from "./view/field_decorations.ts";
import { LineView } from "./view/line_view.ts";

/**
 * Makes the element of a line editable. Where `renderLine` has drawn the same text, its elements stay: mounted in a
 * `pointerdown`, the editor receives the caret from the browser's own click.
 */
export function mountLineEditor(element: HTMLElement, inputs: LineEditorInputs): LineEditor {
  return new LineEditor(element, inputs);
}

/** One of the rows into which a text is wrapped on the screen: at an edge, or at a height there. */
export type TextRow = "first" | "last" | number;

export class LineEditor {
  readonly core: LinearEditor;
  readonly view: LineView;
  readonly composition: Composition;
  readonly history: LineHistory;
  readonly commands: EditorCommands;
  readonly plugins: readonly LineEditorPlugin[];
  /** Nothing was typed since the last deletion. */
  isDeleting = false;
  private readonly listening = new AbortController();
  private version: unknown;
  /** A title is a heading. */
  private readonly roleBefore: string | null;

  constructor(
    readonly element: HTMLElement,
    public inputs: LineEditorInputs,
  ) {
    this.core = new LinearEditor(renderLine(element, inputs.text), { textChanged: () => this.tellOwner() });
    endClozes(this.core);
    this.view = new LineView(element, this.core, () => this.collectDecorations());
    this.core.view = this.view;
    this.composition = new Composition(this);
    this.history = new LineHistory(this.core);
    this.commands = new EditorCommands(this.core, inputs);
    this.plugins = inputs.plugins?.map((plugin) => plugin(this)) ?? [];
    this.version = inputs.externalTextUpdateVersion;
    this.roleBefore = element.role;
    element.classList.add("linear-editor", "EditorContainer");
    element.dir = "auto";
    this.applyAttributes();
    this.view.drawText();
    this.listen();
  }

  /** Takes new inputs. Call it whenever one may have changed; equal texts cost a comparison. */
  update(inputs: LineEditorInputs): void {
    const before = this.inputs;
    this.inputs = inputs;
    this.applyAttributes();
    const isNewVersion = inputs.externalTextUpdateVersion !== this.version;
    const isNewText = before.text !== inputs.text && !dequal(before.text, inputs.text);
    if (isNewVersion || (isNewText && !this.isInFocus())) this.takeExternalText(inputs.text);
    this.version = inputs.externalTextUpdateVersion;
    const { backCardCompletionPlaceholder: completion, fieldType } = inputs;
    if (completion !== before.backCardCompletionPlaceholder || fieldType !== before.fieldType)
      this.view.drawDecorations();
  }

  /** The element stays as it is, as a static line. */
  dispose(): void {
    for (const plugin of this.plugins) plugin.onBlur?.();
    this.listening.abort();
    this.view.drawText();
    this.view.dispose();
    for (const name of ["contenteditable", "role", "aria-multiline", "aria-label"]) this.element.removeAttribute(name);
    this.element.role = this.roleBefore;
    delete this.element.dataset.empty;
  }

  focus(offsets?: { anchor: number; focus: number }): void {
    if (offsets) this.core.setSelection(this.core.selectionAt(offsets.anchor, offsets.focus));
    if (!this.core.selection) this.core.setSelection(new LinearEditorSelection(endOfText(this.core)));
    const { selection } = this.core;
    this.element.focus({ preventScroll: true });
    this.core.setSelection(selection);
  }

  /** For the caret that comes from the line above or below: it keeps its place from left to right. */
  focusVisualLine(row: TextRow, left: number): void {
    const edge = row === "first" ? { path: 0, offset: 0 } : endOfText(this.core);
    const point = this.view.getNearestHorizontalPointOnEditor(this.indexOfRow(row) + 1, left) ?? edge;
    this.core.setSelection(new LinearEditorSelection(point));
    this.focus();
  }

  /** Where the row is on the screen. */
  placeOfRow(row: TextRow): VisualLine | undefined {
    return this.view.lineWrapDetailsForEditor()[this.indexOfRow(row)];
  }

  private indexOfRow(row: TextRow): number {
    if (row === "first") return 0;
    const rows = this.view.lineWrapDetailsForEditor();
    const index = row === "last" ? -1 : rows.findIndex(({ bottom }) => row < bottom);
    return index < 0 ? rows.length - 1 : index;
  }

  isInFocus(): boolean {
    return this.inputs.focus?.isInFocus() ?? this.view.hasNativeFocus;
  }

  get isDisposed(): boolean {
    return this.listening.signal.aborted;
  }

  get isComposing(): boolean {
    return this.composition.isOpen;
  }

  /** The next key may belong to the same word. In Chinese and Japanese, the input method ends one. */
  get isInWord(): boolean {
    return /[^\s\u3000-\u30ff\u3400-\u9fff\uff00-\uffef]/.test(this.core.charBeforeSelection());
  }

  /** The browser follows the caret only when it types by itself. */
  scrollIfFocusPointCovered(): void {
    if (!this.view.hasNativeFocus) return;
    for (let around: HTMLElement | null = this.element; around; around = around.parentElement) {
      if (around.scrollHeight <= around.clientHeight || !/auto|scroll/.test(getComputedStyle(around).overflowY))
        continue;
      const caret = this.view.getAccurateNativeSelectionBoundingRect("focus");
      const { top, bottom } = around.getBoundingClientRect();
      if (caret && caret.bottom > bottom) around.scrollTop += caret.bottom - bottom + caret.height;
      else if (caret && caret.top < top) around.scrollTop -= top - caret.top + caret.height;
    }
  }

  /** Call it before changing the text by code: the input method would write over the change. */
  endCurrentActiveComposition(): void {
    this.composition.end();
  }

  get richText(): RichText {
    return linearEditorTextToRichText(this.core.text);
  }

  /** Takes the browser's selection, which it announces late, into the model. */
  captureSelection(): LinearEditorSelection | undefined {
    const native = this.view.nativeSelection();
    if (!native) return undefined;
    this.core.captureBrowserSelection(this.isComposing ? new LinearEditorSelection(native.end) : native);
    return this.core.selection;
  }

  /** The first plugin to answer true has handled the event. */
  offer(hook: (plugin: LineEditorPlugin) => boolean | undefined): boolean {
    return this.plugins.some((plugin) => hook(plugin) === true);
  }

  /** What is typed until now becomes a step of its own for undo. */
  endTyping(): void {
    this.history.endStep();
    this.inputs.endTyping?.();
  }

  undo(): void {
    (this.inputs.history ?? this.history).undo();
  }

  redo(): void {
    (this.inputs.history ?? this.history).redo();
  }

  /** Reads back what the browser typed. Typing into a broken structure is dropped: no item could hold it. */
  readTyped(): void {
    this.reportStep("setTextFromEditorState");
    if (!this.isComposing && this.view.isCorrupted()) {
      this.reportStep("setTextFromEditorState:rerenderDueToDOMCorruption");
      this.core.setText(this.core.text, { dontOnChange: true });
      this.core.setSelection(new LinearEditorSelection(endOfText(this.core)));
      return;
    }
    const typed = this.view.readText();
    const isChanged = typed !== this.core.text;
    this.core.forceSetTextFromExternalState(typed);
    // Behind the typed character there is a place only now.
    this.captureSelection();
    if (!isChanged) return;
    this.core.onChange();
    this.view.drawDecorationsSoon();
  }

  reportStep(name: string): void {
    const { captureLinearEditorDebugState: capture } = this.inputs;
    if (!capture) return;
    const { core, element, isComposing, view } = this;
    const state = { text: core.text, selection: core.selection, isComposing, editorOuterHTML: element.outerHTML };
    capture({ ...state, isDOMStructureCorrupted: view.isCorrupted() }, name);
  }

  private listen(): void {
    const { element } = this;
    const { signal } = this.listening;
    element.addEventListener("keydown", (event) => handleKeyDown(this, event), { signal });
    element.addEventListener("beforeinput", (event) => handleBeforeInput(this, event), { signal });
    element.addEventListener(
      "input",
      (event) => {
        if (!this.offer((plugin) => plugin.onInput?.(event as InputEvent))) this.readTyped();
      },
      { signal },
    );
    element.addEventListener("mousedown", (event) => this.onMouseDown(event), { signal });
    element.addEventListener("click", (event) => this.onClick(event), { signal });
    element.addEventListener(
      "contextmenu",
      (event) => this.offer((plugin) => plugin.onContextMenu?.(event)) && event.preventDefault(),
      { signal },
    );
    element.addEventListener("focus", () => this.onFocus(), { signal });
    element.addEventListener("blur", (event) => this.onBlur(event), { signal });
    this.composition.listen(signal);
    listenToClipboard(this, signal);
    if (this.view.hasNativeFocus) this.followSelection();
  }

  private onMouseDown(event: MouseEvent): void {
    this.core.correctedId = undefined;
    if (this.offer((plugin) => plugin.onMouseDown?.(event)) || event.button !== 0 || event.shiftKey) return;
    if (event.detail === 3) {
      event.preventDefault();
      this.selectRow();
    } else if (this.view.hasNativeFocus && getSelection()?.type === "Range") {
      // On selected text the browser would begin a drag, which lines refuse, instead of another selection.
      getSelection()!.collapseToEnd();
    }
  }

  /** The browser's third click selects no further than the next reference or formula. */
  private selectRow(): void {
    const { core } = this;
    const offsets = core.selectionOffsets();
    if (!offsets) return;
    const text = core.text.map((item) => (isTextItem(item) ? item.text : "\uFFFC")).join("");
    const [before, after] = [text.slice(0, offsets.anchor), text.indexOf("\n", offsets.anchor)];
    setSelectionOffset(core, before.lastIndexOf("\n") + 1, after < 0 ? core.length : after);
  }

  private onClick(event: MouseEvent): void {
    this.captureSelection();
    if (this.offer((plugin) => plugin.onClick?.(event))) return;
    // Right above or below a reference the browser puts its caret into it, where nothing can be typed.
    if (this.core.selection?.isCollapsed()) this.view.drawSelection();
    enterHintAt(
      this.core,
      [...this.element.children].findIndex((item) => item.contains(event.target as Node)),
    );
  }

  /** The browser begins at the start of the text again, unless the pointer says where. */
  private onFocus(): void {
    this.view.drawSelection();
    this.followSelection();
  }

  /** The document announces every selection, so only the focused line listens. */
  private followSelection(): void {
    const leaving = new AbortController();
    const signal = AbortSignal.any([leaving.signal, this.listening.signal]);
    this.element.addEventListener("blur", () => leaving.abort(), { signal });
    document.addEventListener("selectionchange", () => this.onSelectionChange(), { signal });
  }

  private onSelectionChange(): void {
    if (!this.captureSelection()) return;
    if (!this.isComposing) dropEmptyMarks(this.core, { keepsCaretItem: true });
    this.view.drawSelectedItems();
    if (this.inputs.backCardCompletionPlaceholder) this.view.drawDecorationsSoon();
    this.inputs.onSelectionChange?.();
    for (const plugin of this.plugins) plugin.onSelectionChange?.();
  }

  /** Takes the caret back when something on the page took it while the application still has the focus here. */
  private onBlur(event: FocusEvent): void {
    // The window has lost the focus, not the line; or the line takes it back at once.
    if (this.view.hasNativeFocus || this.composition.isEnding) return;
    this.view.drawSelectedItems();
    for (const plugin of this.plugins) plugin.onBlur?.();
    this.inputs.forceClearSurroundingCaches?.();
    const { focus } = this.inputs;
    if (!focus || focus.mayLeave() || window.top !== window || mayTakeFocus(event.relatedTarget)) return;
    setTimeout(() => {
      const active = document.activeElement;
      // A quick click may have opened a popup by now.
      const isElsewhere = active !== this.element && (active?.closest(".EditorContainer") || mayTakeFocus(active));
      const isInFrame = active instanceof HTMLIFrameElement || active instanceof HTMLEmbedElement;
      if (this.isDisposed || !document.hasFocus() || isElsewhere || isInFrame) return;
      const offsets = focus.isInFocus() && !focus.mayLeave() ? focus.getOffsets() : undefined;
      if (offsets) this.focus(offsets);
    }, 1);
  }

  private takeExternalText(text: RichText): void {
    // Its own text comes back after every pause, also while somebody chooses among the words of an input method.
    if (dequal(text, this.richText)) return;
    this.endCurrentActiveComposition();
    if (this.takeAroundSearch(text)) return;
    const offsets = this.isInFocus() ? (this.inputs.focus?.getOffsets() ?? this.core.selectionOffsets()) : undefined;
    const { items } = normalizeText(richTextToLinearEditorText(text));
    const { richText: before } = this;
    const { text: shown } = this.core;
    const follow = (offset: number) => followChange(before, text, offset);
    this.core.setText(keepKnownItems(shown, items), { dontOnChange: true });
    endClozes(this.core, shown);
    if (offsets) this.core.setSelection(this.core.selectionAt(follow(offsets.anchor), follow(offsets.focus)));
    this.history.forget();
    this.showWhetherEmpty();
  }

  /** Whoever is typing what they look for goes on with that. */
  private takeAroundSearch(text: RichText): boolean {
    const { selection, text: shown } = this.core;
    const { items } = normalizeText(itemsAroundSearch(shown, text) ?? []);
    const searchId = selection && shown[selection.anchor.path]?.elementId;
    const path = items.findIndex((item) => isWorkInProgress(item) && item.elementId === searchId);
    if (!selection || path < 0) return false;
    const caret = new LinearEditorSelection({ path, offset: selection.anchor.offset });
    this.core.setText(keepKnownItems(shown, items), { dontOnChange: true, selection: caret });
    this.history.forget();
    return true;
  }

  private tellOwner(): void {
    this.showWhetherEmpty();
    if (!this.inputs.history && !this.isComposing) this.history.note();
    this.inputs.setText?.(this.richText, this.core.text);
  }

  private applyAttributes(): void {
    const { element, inputs } = this;
    const editable = String(!inputs.readOnly);
    if (element.getAttribute("contenteditable") !== editable) element.setAttribute("contenteditable", editable);
    element.role = "textbox";
    element.ariaMultiLine = "true";
    element.ariaLabel ??= translate("Text");
    if (inputs.spellCheck === undefined) element.removeAttribute("spellcheck");
    else if (element.spellcheck !== inputs.spellCheck) element.spellcheck = inputs.spellCheck;
    if (inputs.placeholder !== undefined) element.dataset.placeholder = inputs.placeholder;
    this.showWhetherEmpty();
  }

  private showWhetherEmpty(): void {
    if (this.inputs.placeholder !== undefined) this.element.toggleAttribute("data-empty", this.core.length === 0);
  }

  private collectDecorations(): Decoration[] {
    const { core, inputs } = this;
    const decorations = inputs.fieldType ? invalidTextDecorations(core.text, inputs.fieldType) : [];
    const completion = inputs.backCardCompletionPlaceholder;
    if (completion && core.isCursorAfterDelimiter() && core.selectionOffsets()?.focus === core.length) {
      this.element.style.setProperty("--completion", `"${CSS.escape(completion)}"`);
      decorations.push({ path: core.text.length - 1, decoration: "back_card_completion_placeholder" });
    }
    for (const plugin of this.plugins) plugin.getDecorations?.(this.core.text, decorations);
    return decorations;
  }
}

/** Popups keep the keyboard that they take, and so does a field that somebody presses. One that comes by itself does not. */
function mayTakeFocus(element: EventTarget | null): boolean {
  if (!(element instanceof HTMLElement)) return false;
  if (element.matches(":is(input, textarea, select):active")) return true;
  return element.closest("audio, dialog, [role=dialog], [role=menu], [data-prevent-editor-refocus=true]") !== null;
}
