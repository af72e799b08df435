import type { RichText } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { type MakeAddition, type OutlineAddition, outlineAdditions } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** What features have added to one outline on screen. Each begins when it has loaded. */
export class MountedAdditions {
  private readonly mounted: OutlineAddition[] = [];
  /** Where the caret was, and the text that it found there, until all have loaded: the last ones are told of it later. */
  private visits?: [node?: EditorTreeNode, found?: RichText][] = [[]];

  constructor(private readonly outline: OutlineOnScreen) {
    const mounting = outlineAdditions
      .all()
      .map((make) => this.mount(make).catch((error) => failures().report(error, "adding to an outline")));
    void Promise.all(mounting).then(() => {
      this.visits = undefined;
    });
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
    for (const visit of this.visits!) addition.follow?.(...visit);
    addition.update?.();
  }

  follow(node: EditorTreeNode | undefined): void {
    this.visits?.push([node, node && this.outline.controller.texts.textOf(node.zibId).key]);
    for (const addition of this.mounted) addition.follow?.(node);
  }

  update(): void {
    for (const addition of this.mounted) addition.update?.();
  }
}
