import { bringBackZib } from "#client/model/trash/bring_back.ts";
import type { StepFollower } from "#client/model/undo/undo_history.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { failures } from "#client/runtime/needs.ts";
import { countLost } from "./highlight_popup_actions.ts";
import { removeHighlightZib } from "./highlight_zibs.ts";

/** Marks that were made for cards go with these, and come again: their pins lead there. */
export function followCards(marks: readonly ZibObject[]): StepFollower {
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
