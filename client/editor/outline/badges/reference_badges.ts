import { TimeSlices } from "#client/runtime/time_slices.ts";
import { type Computation, Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import type { BacklinkCounts, NotesPort } from "../notes/notes_port.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "../view/outline_view.ts";

/** Scrolling and writing come first. */
const REST_MS = 300;

/** Shows at each line how many others refer to it. */
export class ReferenceBadges {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private watch: Computation | undefined;

  constructor(
    private readonly view: OutlineView,
    private readonly notes: Pick<NotesPort, "countReferences" | "dependOnReferences">,
    private readonly documentId: string,
  ) {}

  /** Other lines are in view, or something has changed. */
  updateSoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.update(), REST_MS);
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.watch?.stop("outline closed");
  }

  private async update(): Promise<void> {
    const round = this.timer;
    const slices = new TimeSlices();
    const nodes = this.view.mountedNodes;
    this.watch?.stop("counted anew");
    this.watch = Tracker.runOnDepsChange(
      () => {
        for (const { zibId } of nodes) this.notes.dependOnReferences(zibId);
      },
      () => this.updateSoon(),
      "reference badges",
    );
    for (const node of nodes) {
      const counts = await this.notes.countReferences(node.zibId, this.documentId);
      if (round !== this.timer) return;
      this.draw(node, counts);
      await slices.pause();
    }
  }

  private draw(node: EditorTreeNode, { references, tagged, documents }: BacklinkCounts): void {
    const count = references + tagged + documents;
    const row = this.view.lineOf(node)?.row;
    let badge = row?.querySelector<HTMLElement>(".outline-references");
    if (!row || (!badge && count === 0)) return;
    if (count === 0) {
      badge!.remove();
      return;
    }
    badge ??= row.appendChild(document.createElement("span"));
    badge.className = "outline-references backlink-counter";
    Object.assign(badge.dataset, { referenceCount: references, tagCount: tagged, documentCount: documents });
    badge.textContent = String(count);
    badge.title = count === 1 ? translate("1 reference") : translate("{{count, number}} references", { count });
  }
}
