/*
 * Starts an autofill for a document when its outline is disposed of, provided that a node was
 * followed there at some time. The instance keeps only that flag; the work goes on unawaited after
 * it is gone, and a set shared by the whole module keeps runs for the same id from overlapping.
 */
import type { OutlineAddition } from "#client/editor/outline/needs.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";

const underWay = new Set<string>();

/** Who has written in a document and leaves it finds its empty properties filled later, where they are to be. */
export class FillOnLeaving implements OutlineAddition {
  private hadCaret = false;

  constructor(private readonly outline: OutlineOnScreen) {}

  follow(node: EditorTreeNode | undefined): void {
    // Stays true once set; a later call with undefined does not undo it.
    this.hadCaret ||= node !== undefined;
  }

  dispose(): void {
    const { notes, tree } = this.outline.controller;
    if (this.hadCaret) void triggerAutoFillForZibId(tree.rootId, notes.knowledgeBaseId);
  }
}

async function triggerAutoFillForZibId(zibId: string, knowledgeBaseId: string): Promise<void> {
  if (underWay.has(zibId)) return;
  underWay.add(zibId);
  try {
    const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
    if (zib && zib.typeParentIds().length > 0) await (await import("./autofill.ts")).autofillZibColumns(zib);
  } catch (error) {
    console.warn("Empty properties were not filled", error);
  } finally {
    // Runs after a failure too, or this id would be skipped from then on.
    underWay.delete(zibId);
  }
}
