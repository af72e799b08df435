import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { surroundingWindow } from "../needs.ts";
import { pageUndo } from "../registries/page_undo.ts";
import { toast } from "./toast.ts";

const LONG_ENOUGH_TO_REGRET_MS = 10_000;

/** Says what is gone and offers to take it back. `remove` answers whether it is. */
export async function removeWithNotice(title: string, remove: () => Promise<boolean>): Promise<void> {
  let notice = "";
  // Beside a silent write it would be no step, and "Undo" would take the one before.
  const isRemoved = await writeGuarantee("removeWithNotice", { isUserEdit: true }, async () => {
    const isGone = await remove();
    undoHistory.followStep({ undone: () => toast.dismiss(notice), redone() {} });
    return isGone;
  });
  if (!isRemoved) return;
  const deletion = undoHistory.lastStep;
  const takeBack = () => {
    // A calendar shows it again. Elsewhere its place comes back on screen.
    const staysHere = pageUndo.concerns(undoHistory.describe().undo.at(-1)?.writes ?? []);
    if (undoHistory.lastStep === deletion) void undoHistory.undo({ staysHere });
    // Something was written meanwhile, which is not what is meant.
    else surroundingWindow().goToPath(surroundingWindow().pathForRouteName("Trash"));
  };
  notice = toast.info(translate("“{{title}}” is deleted.", { title: truncateTitle(title) }), {
    action: { label: translate("Undo"), run: takeBack },
    autoClose: LONG_ENOUGH_TO_REGRET_MS,
  });
}
