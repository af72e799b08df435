/*
 * Purely types: it gathers the seven collaborators of one outline into a single object, and its
 * imports load nothing at run time.
 */
import type { NotesPort } from "./notes_port.ts";
import type { OutlineFocus } from "./outline_focus.ts";
import type { OutlineTree } from "./outline_tree.ts";
import type { TreeGrower } from "./tree_grower.ts";
import type { TreeSync } from "./tree_sync.ts";
import type { TypedTexts } from "./typed_texts.ts";
import type { WriteQueue } from "./write_queue.ts";

/** What the operations on one outline work with. */
export interface OutlineParts {
  /**
   * Readonly only stops a field from being reassigned; the object behind it can still change,
   * visibly to every holder.
   */
  readonly notes: NotesPort;
  readonly tree: OutlineTree;
  readonly grower: TreeGrower;
  readonly sync: TreeSync;
  readonly writes: WriteQueue;
  readonly texts: TypedTexts;
  readonly focus: OutlineFocus;
}
