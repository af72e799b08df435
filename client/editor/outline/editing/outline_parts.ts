import type { NotesPort } from "../notes/notes_port.ts";
import type { TypedTexts } from "../notes/typed_texts.ts";
import type { WriteQueue } from "../notes/write_queue.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineTree } from "../tree/outline_tree.ts";
import type { TreeGrower } from "../tree/tree_grower.ts";
import type { TreeSync } from "../tree/tree_sync.ts";
import type { OutlineFocus } from "./outline_focus.ts";

/** What the operations on one outline work with. */
export interface OutlineParts {
  readonly notes: NotesPort;
  readonly tree: OutlineTree;
  readonly grower: TreeGrower;
  readonly sync: TreeSync;
  readonly writes: WriteQueue;
  readonly texts: TypedTexts;
  readonly focus: OutlineFocus;
  /** Within each write that has deleted or joined lines. */
  readonly afterTaking?: (() => Promise<unknown>) | undefined;
  /** Scrolls as far as needed, if somebody shows the outline. */
  bringIntoView(node: EditorTreeNode): void;
}
