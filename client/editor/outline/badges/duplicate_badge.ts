import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import type { NotesPort } from "../notes/notes_port.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "../view/outline_view.ts";

/** What was typed last is written and compared by then. */
const REST_MS = 1200;

/** Tells at the line with the caret that the same was written before, so that both can become one. */
export class DuplicateBadge {
  private readonly element = document.createElement("span");
  private timer: ReturnType<typeof setTimeout> | undefined;
  private node: EditorTreeNode | undefined;

  constructor(
    private readonly view: OutlineView,
    private readonly notes: Pick<NotesPort, "findDuplicates">,
  ) {
    this.element.className = "outline-duplicates";
    this.element.dataset.test = "Merge Zib With Duplicate Name Button";
    this.element.textContent = translate("Duplicate");
    this.element.title = translate("Merge Bullet With Duplicate Name");
  }

  /** The caret has come into this line, or its text has changed. */
  follow(node: EditorTreeNode | undefined): void {
    clearTimeout(this.timer);
    if (node !== this.node) this.element.remove();
    this.node = node;
    if (!node || node.depth === 0) return;
    this.timer = setTimeout(() => {
      this.update(node).catch((error) => failures().report(error, "looking for duplicates"));
    }, REST_MS);
  }

  private async update(node: EditorTreeNode): Promise<void> {
    const duplicates = await this.notes.findDuplicates(node.zibId);
    if (node !== this.node) return;
    this.element.classList.toggle("is-concept-duplicate", duplicates === "concepts");
    if (duplicates) this.view.lineOf(node)?.row.append(this.element);
    else this.element.remove();
  }
}
