import { doInTurn, holdingKeys, pressInTurn } from "#client/ui/focus/held_keys.ts";
import type { TableBlock } from "../table_block.ts";

/**
 * While cells are selected no text has the caret: the first letter opens one. Accents and words of input methods are composed of
 * several keys, between which the focus must stay where it is. They are written into `view.typing`, and pressed sign by sign once they
 * are whole.
 */
export class ComposedText {
  private isComposing = false;
  private letKeysGo: (() => void) | undefined;
  private readonly typing: HTMLElement;

  constructor(
    private readonly block: TableBlock,
    signal: AbortSignal,
  ) {
    const { typing } = block.view;
    const options = { signal };
    this.typing = typing;
    typing.addEventListener("compositionstart", () => this.begin(), options);
    typing.addEventListener("compositionend", () => this.end(), options);
    // A browser that is busy may give up a composition without a word.
    typing.addEventListener("input", (event) => (event as InputEvent).isComposing || this.end(), options);
    // A line break, for example, is not written in a cell.
    const isText = ({ inputType }: InputEvent) => /^insert(Composition)?Text$/.test(inputType);
    typing.addEventListener("beforeinput", (event) => isText(event) || event.preventDefault(), options);
    // A press elsewhere ends the word, which is still meant for this cell.
    addEventListener("pointerdown", () => this.endIfWhole(), { signal, capture: true });
    signal.addEventListener("abort", () => this.letKeysGo?.());
  }

  private begin(): void {
    this.isComposing = true;
    // What was pressed before would take the focus away now, and what comes next has to wait.
    if (!this.letKeysGo) void holdingKeys(() => new Promise<void>((resolve) => (this.letKeysGo = resolve)));
    const { focus } = this.block;
    // It may have been scrolled out of sight.
    if (focus && !focus.isColumn) this.block.select(focus.place, focus.place, focus);
  }

  private end(): void {
    const { typing } = this;
    const signs = [...typing.textContent];
    typing.textContent = "";
    this.isComposing = false;
    doInTurn(() =>
      pressInTurn(signs.map((key) => new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }))),
    );
    // In Korean each syllable is whole, and the next one begins at once. Both are seen until then.
    typing.dataset.written = (typing.dataset.written ?? "") + signs.join("");
    setTimeout(() => this.endIfWhole());
  }

  private endIfWhole(): void {
    if (this.isComposing) return;
    delete this.typing.dataset.written;
    this.letKeysGo?.();
    this.letKeysGo = undefined;
  }
}
