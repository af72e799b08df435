import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { bringBackZib } from "#client/model/trash/bring_back.ts";
import { type StepFollower, undoHistory } from "#client/model/undo/undo_history.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { failures } from "#client/runtime/needs.ts";
import { isWrittenApart } from "#client/storage/locks/undo_pause.ts";
import { findPdfViewer } from "../sources/open_viewers.ts";
import { countLost } from "./highlight_popup_actions.ts";
import { removeHighlightZib } from "./highlight_zibs.ts";

/** To be called in the write of cards that were made of a source. The open PDF takes them back like what was marked there. */
export function followCards({ _id }: ZibObject, marks: readonly ZibObject[]): () => void {
  return () => {
    if (marks.length > 0) undoHistory.followStep(followerOf(marks));
    if (isWrittenApart()) return;
    const step = undoHistory.lastStep;
    const unlessGoneOn = async (way: "undo" | "redo") => {
      await writeAllEdits();
      // Else the notes have it among their own steps.
      if (undoHistory.describe()[way].at(-1) === step) await undoHistory[way]({ staysHere: true });
    };
    findPdfViewer(_id)?.addUndoStep({ undo: () => unlessGoneOn("undo"), redo: () => unlessGoneOn("redo") });
  };
}

/** Marks that were made for cards go with these, and come again: their pins lead there. */
function followerOf(marks: readonly ZibObject[]): StepFollower {
  let settled: Promise<readonly ZibObject[]> = Promise.resolve([]);
  const then = (change: (removed: readonly ZibObject[]) => Promise<readonly ZibObject[]>) => {
    settled = settled.then(change).catch((error) => {
      failures().report(error, "marks of flashcards");
      return [];
    });
  };
  return {
    undone: () => then(() => removeUnused(marks)),
    redone: () =>
      then(async (removed) => {
        for (const { _id, owner } of removed) await bringBackZib(_id, owner);
        return [];
      }),
  };
}

/** Not those that somebody has made their own, or to which another card leads. */
async function removeUnused(marks: readonly ZibObject[]): Promise<ZibObject[]> {
  const removed: ZibObject[] = [];
  for (const { _id, owner } of marks) {
    const mark = await getZibCollection(owner).findOneAsync(_id);
    if (!mark || (await countLost(mark)) > 0 || (await mark.referenceZibsAsync()).length > 0) continue;
    if (await removeHighlightZib(mark, RemoveReason.HIGHLIGHT_POPUP)) removed.push(mark);
  }
  return removed;
}
