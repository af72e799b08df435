import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { CommandId } from "#client/editor/commands/command_table.ts";
import { usableAction } from "#client/editor/commands/slash_command_controller.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { EditorTreeNode } from "#client/editor/outline/editor_tree_node.ts";
import { translate } from "#client/runtime/translate.ts";

/** What the toolbar makes out of a new line. */
export interface InsertAction {
  /** Whose icon and keys it has. */
  command: CommandId;
  title: string;
  insert(outline: HierarchyEditorTreeController): Promise<void>;
}

/** A function, because the titles are translated. */
export function insertActions(): InsertAction[] {
  return [
    { command: "basicCard", title: translate("Flashcard"), insert: (outline) => insert(outline, "basicCard") },
    { command: "cloze", title: translate("Cloze"), insert: insertCloze },
    { command: "multiLineCard", title: translate("Multi-line"), insert: (outline) => insert(outline, "multiLineCard") },
    { command: "concept", title: translate("Concept"), insert: (outline) => insert(outline, "basicCard", "concept") },
    { command: "listItem", title: translate("Numbered list"), insert: (outline) => insert(outline, "listItem") },
    { command: "newTable", title: translate("Table"), insert: (outline) => insert(outline, "newTable") },
  ];
}

/** Gives a new line what the commands do, with the caret at its start: the question comes before the answer. */
async function insert(outline: HierarchyEditorTreeController, ...commands: CommandId[]): Promise<void> {
  const line = openLineBelow(outline);
  if (!line) return;
  for (const id of commands) {
    const lookup = new CommandLookup(outline);
    await usableAction(id, lookup)?.run(lookup);
  }
  outline.focus.focusOn(line, 0);
}

/** Selected text becomes the gap; without any there is a new line to write it in. */
async function insertCloze(outline: HierarchyEditorTreeController): Promise<void> {
  const { caretLine } = outline.focus;
  if (!caretLine || caretLine.start === caretLine.end) openLineBelow(outline);
  const lookup = new CommandLookup(outline);
  await usableAction("cloze", lookup)?.run(lookup);
}

/** The line with the caret while it is empty, else a new one. */
function openLineBelow({ edits, focus, tree }: HierarchyEditorTreeController): EditorTreeNode | undefined {
  const { node } = focus;
  if (!node) return undefined;
  if (node === tree.root) return edits.openLineAtEdge("first");
  if (edits.isEmpty(node)) return node;
  const line = edits.insertLine(node.parentNode!, node.nodePositionAmongstSiblings + 1, "insertFromToolbar");
  focus.focusOn(line, 0);
  return line;
}
