import { bringBackZib } from "#client/model/trash/bring_back.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { surroundingWindow } from "../needs.ts";
import { pageUndo } from "../registries/page_undo.ts";
import { toast } from "./toast.ts";

const LONG_ENOUGH_TO_REGRET_MS = 10_000;

/**
 * Says what is gone and offers to take it back. `remove` answers whether it is. The first of the notes is the one that somebody has
 * deleted, the others go along.
 */
export async function removeWithNotice(zibs: readonly ZibObject[], remove: () => Promise<boolean>): Promise<void> {
  let notice = "";
  const title = truncateTitle(titleOrUntitled(zibs[0]));
  const removed = zibs.map(({ _id, owner }) => ({ _id, owner }));
  // Beside a silent write it would be no step, and "Undo" would take the one before.
  const isRemoved = await writeGuarantee("removeWithNotice", { isUserEdit: true }, async () => {
    const isGone = await remove();
    undoHistory.followStep({ undone: () => toast.dismiss(notice), redone() {} });
    return isGone;
  });
  if (!isRemoved) return;
  const deletion = undoHistory.lastStep;
  const bringBack = async () => {
    try {
      for (const { _id, owner } of removed) await bringBackZib(_id, owner);
    } catch {
      surroundingWindow().goToPath(surroundingWindow().pathForRouteName("Trash"));
    }
  };
  const takeBack = () => {
    // A calendar shows it again. Elsewhere its place comes back on screen.
    const staysHere = pageUndo.concerns(undoHistory.describe().undo.at(-1)?.writes ?? []);
    if (undoHistory.lastStep === deletion) void undoHistory.undo({ staysHere });
    // Something was written meanwhile, which is not what is meant.
    else void bringBack();
  };
  notice = toast.info(translate("“{{title}}” is deleted.", { title }), {
    action: { label: translate("Undo"), run: takeBack },
    autoClose: LONG_ENOUGH_TO_REGRET_MS,
  });
}
