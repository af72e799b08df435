/*
 * Supplies the storage, model and editor folders with what they need from a window: paths,
 * reloading, toasts, dialogs and undo. Those folders declare services in their needs files, and
 * the window fills them in here, so they need not import from the frame. The page start calls this
 * before it starts storage, so that a failure there already finds its toast and its error page.
 */
import { notices } from "#client/editor/needs.ts";
import { provideLineTexts } from "#client/editor/outline/zib_notes.ts";
import { removalDialogs } from "#client/model/needs.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ipcGetPathSync } from "#client/runtime/desktop_host.ts";
import { listenForRefreshRequests } from "#client/runtime/refresh_other_tabs.ts";
import { translate } from "#client/runtime/translate.ts";
import { troubledPage } from "#client/storage/jobs/needs.ts";
import { surroundings } from "#client/storage/locks/needs.ts";
import { desktopFolders, undoRecorder } from "#client/storage/needs.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { provideUiServices } from "#client/ui/provide_services.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { titleOf } from "../documents/documents.ts";
import { provideZibNavigation } from "../documents/zib_navigation.tsx";
import { mount } from "../routes/mount.tsx";
import { reloadPage } from "../routes/reload.ts";
import { StorageTrouble } from "../screen/storage_trouble.tsx";

/** What only a window can do for the folders below. */
export function providePageServices(): void {
  // Asked for once and synchronously; the service then answers from this constant without going
  // back to the host.
  const home = ipcGetPathSync("home");
  provide(desktopFolders, { home: () => home, separator: Env.os.isWindows ? "\\" : "/" });
  // The void drops what toast.error returns, as the service promises no result.
  provide(surroundings, { reloadPage, showErrorToast: (text) => void toast.error(text) });
  // Mounts the trouble screen in the place where the router's pages stand, so it takes over the
  // window.
  provide(troubledPage, { showDatabaseErrorPage: () => mount(StorageTrouble, {}) });
  // The history itself is the recorder: what storage records is what the undo keys take back.
  provide(undoRecorder, undoHistory);
  provide(notices, { info: (text) => void toast.info(text), warn: (text) => void toast.warning(text) });
  // Replaces one dialog and keeps the others that are provided already.
  provide(removalDialogs, { ...removalDialogs(), confirmLargeRemoval });
  provideLineTexts();
  provideZibNavigation();
  provideUiServices();
  listenForRefreshRequests();
}

/**
 * Resolves to the user's answer. The caller decides when a removal is large, and hands over the
 * count; nothing is counted or deleted here.
 */
function confirmLargeRemoval(zib: ZibObject, count: number): Promise<boolean> {
  const question = translate("Delete “{{title}}” and {{count, number}} lines below it?", {
    title: titleOf(zib),
    count,
  });
  return confirmUser(question, {
    acceptButtonLabel: translate("Delete"),
    buttonKind: "danger",
  });
}
