import { TimeSlices } from "#client/model/time_slices.ts";
import { translate } from "#client/runtime/translate.ts";
import type { EditorTreeNode } from "../editor_tree_node.ts";
import type { NotesPort } from "../notes_port.ts";
import type { OutlineView } from "../outline_view.ts";

/** Scrolling and writing come first. */
const REST_MS = 300;

/** Shows at each line how many others refer to it. */
export class ReferenceBadges {
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly view: OutlineView,
    private readonly notes: Pick<NotesPort, "countReferences">,
    private readonly documentId: string,
  ) {}

  /** Other lines are in view, or something has changed. */
  updateSoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.update(), REST_MS);
  }

  dispose(): void {
    clearTimeout(this.timer);
  }

  private async update(): Promise<void> {
    const round = this.timer;
    const slices = new TimeSlices();
    for (const node of this.view.mountedNodes) {
      const count = await this.notes.countReferences(node.zibId, this.documentId);
      if (round !== this.timer) return;
      this.draw(node, count);
      await slices.pause();
    }
  }

  private draw(node: EditorTreeNode, count: number): void {
    const row = this.view.lineOf(node)?.row;
    let badge = row?.querySelector<HTMLElement>(".outline-references");
    if (!row || (!badge && count === 0)) return;
    if (count === 0) {
      badge!.remove();
      return;
    }
    badge ??= row.appendChild(document.createElement("span"));
    badge.className = "outline-references";
    badge.textContent = String(count);
    badge.title = count === 1 ? translate("1 reference") : translate("{{count, number}} references", { count });
  }
}
