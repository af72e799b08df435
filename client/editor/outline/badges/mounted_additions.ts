import { failures } from "#client/runtime/needs.ts";
import { type MakeAddition, type OutlineAddition, outlineAdditions } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** What features have added to one outline on screen. Each begins when it has loaded. */
export class MountedAdditions {
  private readonly mounted: OutlineAddition[] = [];
  private node: EditorTreeNode | undefined;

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
    addition.follow?.(this.node);
    addition.update?.();
  }

  follow(node: EditorTreeNode | undefined): void {
    this.node = node;
    for (const addition of this.mounted) addition.follow?.(node);
  }

  update(): void {
    for (const addition of this.mounted) addition.update?.();
  }
}
