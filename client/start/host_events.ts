import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { listenToHost, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { refusalIn } from "#client/storage/sqlite/refused_writes.ts";
import { setSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { leavePopups } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { reloadUnlessWordsAreLost } from "#client/window/leaving/reload.ts";
import { router } from "#client/window/routes/page_router.ts";
import { isOwnPath } from "#client/window/routes/router.ts";
import { openNewTab } from "#client/window/tabs/window_tabs.ts";
import { hasScreenOfItsOwn } from "#client/window/trouble/known_errors.ts";
import { DesktopMenuAction } from "#libs/shared/ipc_channels.ts";
import { BACKUP_FAILED, DAMAGE_FOUND, tellsOfMissingNotes } from "#libs/shared/sqlite_wire.ts";

const ALL_ARE_TOLD_MS = 500;

/** What the main process tells the window. Messages from before its first screen have waited. */
export function listenToMainProcess(): void {
  listenToHost("ipcListenOnErrorToast", (text) => {
    if (text.startsWith(BACKUP_FAILED)) return tellOfFailedBackup(text);
    // A disk that refuses to be written has a banner.
    if (text === DAMAGE_FOUND) {
      const action = { label: translate("Repair"), run: () => void repairNotes() };
      toast.error(text, { id: text, autoClose: false, action });
    } else if (!refusalIn(text) && !hasScreenOfItsOwn(text)) toast.error(text, { id: text });
  });
  listenToHost("ipcListenOnNavigateBack", () => router.back());
  listenToHost("ipcListenOnNavigateForward", () => router.forward());
  listenToHost("ipcListenOnReloadApp", () => void whenNothingIsUnderWay(reloadForHost));
  listenToHost("ipcListenOnDeepLink", openDeepLink);
  listenToHost("ipcListenOnDesktopMenuAction", (action) => {
    if (action === DesktopMenuAction.NEW_TAB) void inFront(openNewTab);
    if (action === DesktopMenuAction.CHOOSE_SPELLING)
      void inFront(() => settingsPage().open("General", undefined, translate("Spell check")));
    if (action === DesktopMenuAction.OPEN_QUICK_ADD)
      void holdingKeys(async () => (await import("#client/window/documents/quick_add.tsx")).openQuickAdd());
  });
}

/** All windows load anew afterwards. */
async function repairNotes(): Promise<void> {
  const { mayEndWorkEverywhere } = await import("#client/window/leaving/leaving.ts");
  if (!(await mayEndWorkEverywhere(translate("Repair")))) return;
  const { repairLocalDatabase } = await import("#client/window/trouble/repair.ts");
  await runWithLoadingSpinnerPopup(translate("Repairing your notes"), repairLocalDatabase);
}

/** It would lie behind a dialog, or take the place of a form that is half filled in. */
const inFront = async (open: () => unknown) => (await leavePopups()) && open();

const reloadForHost = () => void reloadUnlessWordsAreLost("ipcListenOnReloadApp");

/**
 * An update of the page has time until a recording ends, in whatever window: one that takes it before the others waits for them, and
 * shows nothing.
 */
async function whenNothingIsUnderWay(run: () => void): Promise<void> {
  const isOver = new Promise<void>((end) => {
    Tracker.autorun((computation) => {
      if (unwrittenWork.questions().length > 0) return;
      computation.stop();
      end();
    }, "whenNothingIsUnderWay");
  });
  // All are told in the same moment, and hold it together until the last one is ready.
  const lock = "whenNothingIsUnderWay";
  await navigator.locks.request(lock, { mode: "shared" }, () => Promise.all([isOver, sleep(ALL_ARE_TOLD_MS)]));
  await navigator.locks.request(lock, () => run());
}

/** The notes themselves are saved, so nothing else tells of it. */
function tellOfFailedBackup(text: string): void {
  // Somebody has taken them along. It is made when they are back.
  if (tellsOfMissingNotes(text)) return;
  const words =
    refusalIn(text) === "full"
      ? translate("There is no room on your disk for today's backup of your notes. Please make some.")
      : translate("Today's backup of your notes could not be made: {{reason}}", {
          reason: text.slice(BACKUP_FAILED.length),
        });
  toast.error(words, { id: BACKUP_FAILED, autoClose: false });
}

/** The server's address, without which nothing can be read: before all else. */
export function followSqliteServer(): void {
  listenToHost("ipcListenOnSqliteServerState", setSqliteServerState);
  // What the main process tells of its own accord may still go to the page that was here before.
  sendToHost("requestSqliteServerState");
}

/** "new" for a new tab; anything else is an address of the application. */
function openDeepLink(link: string): void {
  if (link === "new") void inFront(openNewTab);
  // Before the router sees it: the address would keep the session.
  else if (link.startsWith("desktop_login"))
    void import("#client/pages/account/desktop_sign_in.ts").then((signIn) => signIn.receiveDesktopLogin(link));
  else void inFront(() => router.goToPath(isOwnPath(`/${link}`) ? `/${link}` : "/"));
}
