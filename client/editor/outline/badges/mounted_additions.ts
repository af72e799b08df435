import type { RichText } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { type MakeAddition, type OutlineAddition, outlineAdditions } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** More lines than anybody goes through while the page loads. */
const MOST_VISITS = 20;

/** What features have added to one outline on screen. Each begins when it has loaded. */
export class MountedAdditions {
  private readonly mounted: OutlineAddition[] = [];
  /** Where the caret was last, and the text that it found there, for what loads late. Some of it waits for hours, or for ever. */
  private readonly visits: [node?: EditorTreeNode, found?: RichText][] = [[]];

  constructor(private readonly outline: OutlineOnScreen) {
    for (const make of outlineAdditions.all()) {
      this.mount(make).catch((error) => failures().report(error, "adding to an outline"));
    }
    outline.signal.addEventListener("abort", () => {
      for (const addition of this.mounted.splice(0)) addition.dispose?.();
    });
  }

  private async mount(make: MakeAddition): Promise<void> {
    const addition = await make(this.outline);
    if (this.outline.signal.aborted) {
      addition.dispose?.();
      return;
    }
    this.mounted.push(addition);
    for (const visit of this.visits) addition.follow?.(...visit);
    addition.update?.();
  }

  follow(node: EditorTreeNode | undefined): void {
    this.noteVisit(node);
    for (const addition of this.mounted) addition.follow?.(node);
  }

  /** Not each key in the same line. */
  private noteVisit(node: EditorTreeNode | undefined): void {
    const { visits } = this;
    if (node === visits.at(-1)![0]) return;
    visits.push([node, node && this.outline.controller.texts.textOf(node.zibId).key]);
    if (visits.length > MOST_VISITS) visits.shift();
  }

  update(): void {
    for (const addition of this.mounted) addition.update?.();
  }
}
