import { isBesideEnded, typeBesideEnded, typeOverSelection } from "../items/ended_marks.ts";
import { EMPTY_ITEM_PLACEHOLDER, isTextItem, isWorkInProgress, marksOnTextItem } from "../items/items.ts";
import { LinearEditorSelection } from "../items/selection.ts";
import type { LineEditor } from "../line_editor.ts";
import { halfWidth } from "./half_width.ts";
import { typeSigns } from "./typing.ts";

/** Who writes on has signs and words in one composition: "＞＞東京", "｛｛東京｝｝は". "＜＜東京＞＞", "：：：" and "(；；)" are meant as they stand. */
const pairAmongWords = /^[^<]*(?<![>:{}[#])([>:{}[#])\1(?!\1)/;

/**
 * An input method writes into the element for as long as it composes. Meanwhile the element is only read; at the end the
 * items are drawn again, whatever the input method left behind.
 */
export class Composition {
  isOpen = false;
  isEnding = false;

  constructor(private readonly line: LineEditor) {}

  listen(signal: AbortSignal): void {
    const { element } = this.line;
    element.addEventListener("compositionstart", () => this.start(), { signal });
    element.addEventListener("compositionend", (event) => this.finish(event), { signal });
  }

  /** Ends an open composition with what it shows now. Leaving the element is what ends it in the browser. */
  end(): void {
    if (!this.isOpen) return;
    const { element } = this.line;
    this.isEnding = true;
    element.blur();
    this.finish();
    this.line.focus();
    this.isEnding = false;
  }

  private start(): void {
    const { line } = this;
    line.captureSelection();
    const { selection } = line.core;
    // The browser would merge and remove elements itself. This event still allows to change them.
    if (selection && !selection.isCollapsed()) {
      line.endTyping();
      typeOverSelection(line.core, EMPTY_ITEM_PLACEHOLDER);
    }
    line.isDeleting = false;
    // It writes into the item that the caret stands in, so beside a link there must be one.
    if (isBesideEnded(line.core)) typeBesideEnded(line.core, EMPTY_ITEM_PLACEHOLDER);
    this.isOpen = true;
  }

  private finish(event?: CompositionEvent): void {
    if (!this.isOpen) return;
    const { line } = this;
    line.readTyped();
    this.isOpen = false;
    // The owner is told once more, of a text to keep. Whoever ends it by code has a text of its own.
    line.core.setText(line.core.text, { selection: line.core.selection, dontOnChange: this.isEnding });
    line.reportStep("onCompositionEnd");
    if (!event) return;
    this.retypeSigns(event.data);
    for (const plugin of line.plugins) plugin.onCompositionEnd?.(event, event.data);
  }

  /** Some input methods compose even a bracket. */
  private retypeSigns(composed: string): void {
    const { core } = this.line;
    const signs = halfWidth(composed);
    const hasSigns = /^[[\](){}<>:;#@$!%]{1,2}$/.test(signs) || pairAmongWords.test(signs);
    if (!hasSigns || core.charBeforeSelection(composed.length) !== composed) return;
    const { path, offset } = core.selection!.anchor;
    const item = core.text[path];
    if (!isTextItem(item) || offset < composed.length) return;
    const rest = item.text.slice(0, offset - composed.length) + item.text.slice(offset);
    // An item that holds nothing else keeps its marks for them.
    const isPlain = Object.keys(marksOnTextItem(item)).length === 0 && !isWorkInProgress(item);
    const text = rest || (isPlain ? "" : EMPTY_ITEM_PLACEHOLDER);
    const caret = new LinearEditorSelection({ path, offset: rest ? offset - composed.length : text.length });
    core.setText(core.text.with(path, { ...item, text }), { selection: caret, dontOnChange: true });
    typeSigns(this.line, composed);
  }
}
