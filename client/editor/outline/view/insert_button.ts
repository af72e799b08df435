import { translate } from "#client/runtime/translate.ts";
import { InlineLookup } from "../../line/input/inline_lookup.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { DrawnLine } from "./line_drawing.ts";

/** Stands beside an empty line with the caret, and opens the commands as "/" does. */
export class InsertButton {
  private readonly button = document.createElement("button");
  private editor: LineEditor | undefined;

  constructor() {
    this.button.className = "outline-insert";
    this.button.type = "button";
    this.button.tabIndex = -1;
    this.button.ariaLabel = translate("Insert");
    // The caret stays where it is.
    this.button.addEventListener("pointerdown", (event) => event.preventDefault());
    this.button.addEventListener("click", () => {
      this.editor?.plugins.find((plugin) => plugin instanceof InlineLookup)?.start("/");
    });
  }

  showAt(line: DrawnLine | undefined, editor: LineEditor | undefined): void {
    this.editor = editor;
    if (line && editor) line.row.append(this.button);
    else this.button.remove();
  }
}
