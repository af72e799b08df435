import { markLineToShow } from "#client/editor/outline/view/glow.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { modifyMarkOnRange } from "#client/model/rich_text/marks.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { type SelectedPDFTextData, sentenceAround } from "../text/selected_text.ts";

/**
 * The highlight's note becomes the sentence around the words, which are the gap. Below it there is room for more. `pauseUndoRedo`: for
 * highlights that are no step of the notes' history.
 */
export async function makeClozeFromSelection(
  selection: SelectedPDFTextData,
  createHighlight: () => Promise<ZibObject | undefined>,
  { pauseUndoRedo = false } = {},
): Promise<ZibObject | undefined> {
  const zib = await createHighlight();
  if (!zib) return undefined;
  const { text, start } = sentenceAround(selection);
  const key = modifyMarkOnRange([text], start, start + selection.text.length, RichTextMark.CLOZE, generateId());
  await writeGuarantee("makeClozeFromSelection", { pauseUndoRedo }, async () => {
    undoHistory.continueMakingOf(zib._id);
    await openLines().rewrite(zib, () => ({ key }));
    if (zib.hasChildren()) return;
    const child = await createChildZib(zib);
    markLineToShow(zib._id, child._id);
  });
  return zib;
}
