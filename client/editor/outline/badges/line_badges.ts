import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { OutlineAddition } from "../needs.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** Scrolling and writing come first. */
const REST_MS = 300;

/** A badge that every line in view may have. The lines are read when scrolling has come to a rest. */
export abstract class LineBadges<Found> implements OutlineAddition {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private watch: Computation | undefined;
  private readonly badgeOfRow = new WeakMap<HTMLElement, HTMLElement>();

  constructor(protected readonly outline: OutlineOnScreen) {}

  /** Nothing for a line without the badge. */
  protected abstract read(node: EditorTreeNode): Found | undefined | Promise<Found | undefined>;
  /** Reads, reactively, what the badge goes by: the lines are read anew when that has changed. */
  protected abstract dependOn(node: EditorTreeNode): void;
  /** A new element has the look of a badge and no text. */
  protected abstract draw(badge: HTMLElement, found: Found, node: EditorTreeNode): void;

  update(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.readLines(), REST_MS);
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.watch?.stop("outline closed");
  }

  private async readLines(): Promise<void> {
    const round = this.timer;
    const slices = new TimeSlices();
    const { controller, view } = this.outline;
    const nodes = view.mountedNodes;
    this.watch?.stop("read anew");
    this.watch = Tracker.runOnDepsChange(
      () => {
        for (const node of nodes) {
          // A line that was just begun has nothing else to go by until its note is there.
          if (!findZib(controller, node.zibId)) getZibCollection(controller.notes.knowledgeBaseId).findOne(node.zibId);
          this.dependOn(node);
        }
      },
      () => this.update(),
      "line badges",
    );
    for (const node of nodes) {
      const found = await this.read(node);
      if (round !== this.timer) return;
      this.show(node, found);
      await slices.pause();
    }
  }

  private show(node: EditorTreeNode, found: Found | undefined): void {
    const row = this.outline.view.lineOf(node)?.row;
    if (!row) return;
    let badge = this.badgeOfRow.get(row);
    if (found === undefined) {
      badge?.remove();
      return;
    }
    if (!badge) {
      badge = document.createElement("span");
      badge.className = "outline-badge";
      this.badgeOfRow.set(row, badge);
    }
    this.draw(badge, found, node);
    if (!badge.isConnected) row.append(badge);
  }
}
