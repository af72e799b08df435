import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { hasDatabaseError } from "#client/storage/jobs/database_error.ts";
import { notices } from "../../line/needs.ts";
import { hasFailedText, noteSaved, noteUnsaved } from "../../line/unsaved_texts.ts";
import { type EditorTreeNode, placeOf } from "../tree/editor_tree_node.ts";
import type { OutlineParts } from "./outline_parts.ts";

const RETRY_MS = 2000;

/**
 * An edit that is on screen could not be written. No words go with it: the lines that it was to make are made where they
 * stand, because the user goes on writing in them. Everything else is shown again as the notes have it.
 */
export async function recoverFromFailedEdit(outline: OutlineParts): Promise<void> {
  if (missingLines(outline).length > 0) {
    await createMissingLines(outline);
    return;
  }
  // The page makes way for one that tells of it.
  if (hasDatabaseError()) return;
  outline.sync.recheck(outline.tree.nodesAsList);
  // A text that could not be written is tried again, and has a notice of its own.
  if (!hasFailedText()) {
    notices().warn(translate("Your last change could not be saved. Your notes are shown as they are saved."));
  }
}

const missingLines = ({ notes, tree }: OutlineParts) => tree.nodesAsList.filter(({ zibId }) => notes.isDraft?.(zibId));

/** In their order: each stands below or behind others. */
async function createMissingLines(outline: OutlineParts): Promise<void> {
  const { notes, sync, tree, writes } = outline;
  const create = async () => {
    for (const node of missingLines(outline)) await createMissingLine(outline, node);
  };
  await notes.write("createMissingLines", create).catch((error) => failures().report(error, "missing lines"));
  if (missingLines(outline).length === 0) sync.recheck(tree.nodesAsList);
  else setTimeout(() => void writes.addUpkeep("createMissingLines", () => createMissingLines(outline)), RETRY_MS);
}

async function createMissingLine({ notes, texts }: OutlineParts, node: EditorTreeNode): Promise<void> {
  const { zibId } = node;
  try {
    await notes.create(zibId, placeOf(node));
    noteSaved(zibId);
  } catch (error) {
    failures().report(error, "a missing line");
    if (notes.isDraft?.(zibId)) noteUnsaved(zibId, texts.richTextOf(zibId));
  }
}
