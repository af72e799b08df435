import { translate } from "#client/runtime/translate.ts";
import type { NotesPort } from "../notes/notes_port.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { CaretBadge } from "./caret_badge.ts";

type Duplicates = NonNullable<Awaited<ReturnType<NotesPort["findDuplicates"]>>>;

/** What was typed last is written and compared by then. */
const REST_MS = 1200;

/** Tells that the same was written before, so that both can become one. */
export class DuplicateBadge extends CaretBadge<Duplicates> {
  constructor(outline: OutlineOnScreen) {
    super(outline, REST_MS);
    this.element.classList.add("outline-duplicates");
    this.element.dataset.test = "Merge Zib With Duplicate Name Button";
    this.element.textContent = translate("Duplicate");
    this.element.title = translate("Merge Bullet With Duplicate Name");
  }

  protected read({ zibId }: EditorTreeNode): Promise<Duplicates | undefined> {
    return this.outline.controller.notes.findDuplicates(zibId);
  }

  protected draw(duplicates: Duplicates): void {
    this.element.classList.toggle("is-concept-duplicate", duplicates === "concepts");
  }
}
