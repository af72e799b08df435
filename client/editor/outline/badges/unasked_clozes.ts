import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { OutlineAddition } from "../needs.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import "./unasked_clozes.css";

/** Clozes that were switched off are grey: no card asks for them. */
export class UnaskedClozes implements OutlineAddition {
  /** By the elements of their lines' texts. */
  private readonly shown = new WeakMap<HTMLElement, readonly string[]>();
  readonly dispose: () => void;

  constructor(private readonly outline: OutlineOnScreen) {
    const { notes, tree } = outline.controller;
    this.dispose = notes.onChange(({ zibId, look, text }) => {
      if (look || text) for (const node of tree.nodesOf(zibId)) this.show(node);
    });
  }

  update(): void {
    for (const node of this.outline.view.mountedNodes) this.show(node);
  }

  /** In each frame of scrolling too, so most lines cost one look at their note. */
  private show(node: EditorTreeNode): void {
    const line = this.outline.view.lineOf(node)?.text;
    if (!line) return;
    const ids = findZib(this.outline.controller, node.zibId)?.[ZibFieldKeys.DISABLED_CLOZE_IDS] ?? [];
    if (ids.length === 0 && !this.shown.get(line)?.length) return;
    this.shown.set(line, ids);
    markUnasked(line, ids);
  }
}

export function markUnasked(text: HTMLElement, ids: readonly string[]): void {
  for (const cloze of text.querySelectorAll<HTMLElement>("[data-cloze]")) {
    // Its own classes are set anew while somebody writes in it.
    cloze.parentElement!.classList.toggle("is-unasked", ids.includes(cloze.dataset.cloze!));
  }
  // Those in the names of other notes have clozes of their own.
  for (const formula of text.querySelectorAll<HTMLElement>(".linear-editor-item.formula")) {
    if ((formula.dataset.unasked ?? "") === ids.join(" ")) continue;
    formula.dataset.unasked = ids.join(" ");
    formula.dispatchEvent(new Event("unasked"));
  }
}
