/*
 * Builds the menu of a document and carries out its deletion. The entries are plain data whose
 * actions run when they are chosen; the ones marked `void` are started without anybody waiting for
 * them. A deletion asks first if much hangs below the document, then closes its panes, removes it
 * and offers to undo that in a toast.
 */
import { removalDialogs } from "#client/model/needs.ts";
import { LARGE_REMOVAL } from "#client/model/removal/removal.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { practiseDocument } from "#client/queue/document_practice.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/truncate_title.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import {
  AddDocumentIcon,
  LayersIcon,
  PaneAddRightIcon,
  PinIcon,
  PinOffIcon,
  PlusIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { router } from "../routes/page_router.ts";
import { panes } from "../tabs/window_tabs.ts";
import { isPinned, openDocument, openInNewTab, startDocument, titleOf, togglePinned } from "./documents.ts";

/**
 * Lets a caller put another kind of pinning behind the same entry. `isPinned` is a value from the
 * moment the menu is built and chooses label and icon; `toggle` makes the change.
 */
interface Pinning {
  isPinned: boolean;
  toggle(): Promise<void>;
}

/** What can be done with a document from outside. It is pinned in the sidebar, if nothing else is said. */
export function documentMenu(
  zib: ZibObject,
  pinning: Pinning = { isPinned: isPinned(zib), toggle: () => togglePinned(zib) },
): MenuEntry[] {
  // Put into the list below only while flashcards are enabled. That setting is read once, so a
  // menu already built keeps its entries.
  const practice: MenuEntry = {
    label: translate("Practise all cards"),
    artwork: LayersIcon,
    action: () => void practiseDocument(zib, "all"),
  };
  return [
    { label: translate("Open in new tab"), artwork: PlusIcon, action: () => openInNewTab(zib) },
    {
      label: translate("Open beside"),
      artwork: PaneAddRightIcon,
      action: () => openDocument(zib, { inNewPane: true }),
    },
    {
      label: translate("New document inside"),
      artwork: AddDocumentIcon,
      action: () => void startDocument({ folder: zib }),
    },
    ...(editingSettings.enableFlashcardFeatures.getNonReactive() ? [practice] : []),
    "divider",
    {
      label: pinning.isPinned ? translate("Unpin") : translate("Pin"),
      artwork: pinning.isPinned ? PinOffIcon : PinIcon,
      hideInSlashMenu: true,
      action: () => void pinning.toggle(),
    },
    "divider",
    { label: translate("Delete"), artwork: TrashIcon, isDangerous: true, action: () => void deleteDocument(zib) },
  ];
}

/** It can be taken back, so nobody is asked but for a large one. */
async function deleteDocument(zib: ZibObject): Promise<void> {
  // Taken before the removal, for the toast that comes after it.
  const title = truncateTitle(titleOf(zib));
  const numBelow = zib.numDescendants();
  // Small deletions never reach the question, as the count is compared first. A no ends here,
  // before any pane is closed. Since the question was dealt with at this point, `remove` is told
  // to skip its own.
  if (numBelow >= LARGE_REMOVAL && !(await removalDialogs().confirmLargeRemoval([zib], numBelow))) return;
  // Compares with the document itself, so a pane that shows something inside it is not closed
  // here.
  for (const { paneId, zibId } of panes.panes.values()) if (zibId === zib._id) panes.close(paneId);
  if (!(await zib.remove(RemoveReason.DeleteDocument, { skipLargeDeletionConfirmation: true }))) return;
  // Keeps the step that is last right after the removal, to compare by identity when the button is
  // pressed. Delete and then type, and `lastStep` is another object: undoing would take back the
  // typing, so the trash opens instead.
  const deletion = undoHistory.lastStep;
  const takeBack = () => {
    if (undoHistory.lastStep === deletion) void undoHistory.undo();
    // Something was written meanwhile, which is not what is meant.
    else router.go("Trash");
  };
  toast.info(translate("“{{title}}” is deleted.", { title }), {
    action: { label: translate("Undo"), run: takeBack },
  });
}
