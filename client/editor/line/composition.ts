import type { LineEditor } from "./line_editor.ts";
import { deleteRange } from "./transforms.ts";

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
    if (selection && !selection.isCollapsed()) deleteRange(line.core, selection);
    this.isOpen = true;
  }

  private finish(event?: CompositionEvent): void {
    if (!this.isOpen) return;
    const { line } = this;
    line.readTyped();
    this.isOpen = false;
    line.core.setText(line.core.text, { selection: line.core.selection, dontOnChange: true });
    if (!event) return;
    for (const plugin of line.plugins) plugin.onCompositionEnd?.(event, event.data);
  }
}
