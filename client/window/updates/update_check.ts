import { translate } from "#client/runtime/translate.ts";
import { listenToHost, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { shownToasts, toast } from "#client/ui/popups/toast.ts";
import { type ReleaseChannel, releaseChannel, storeReleaseChannel } from "./release_channel.ts";

type UpdateOutcome = "update-available" | "update-not-available" | "update-error" | "timeout";

/** What is found is downloaded before the answer comes. */
const TIMEOUT_MS = 10 * 60_000;

const askHostForUpdates = () => sendToHost("requestUpdateCheck");

/** Asks the main process whether there is something to install. */
function awaitDesktopUpdateCheck(ask = askHostForUpdates): Promise<UpdateOutcome> {
  return new Promise((resolve) => {
    const finish = (outcome: UpdateOutcome) => {
      clearTimeout(timer);
      for (const stop of listeners) stop();
      resolve(outcome);
    };
    const timer = setTimeout(() => finish("timeout"), TIMEOUT_MS);
    const listeners = [
      listenToHost("ipcListenOnUpdateAvailable", () => finish("update-available")),
      listenToHost("ipcListenOnUpdateNotAvailable", () => finish("update-not-available")),
      listenToHost("ipcListenOnUpdateError", () => finish("update-error")),
    ];
    ask();
  });
}

/** The application restarts, or its windows reload. When neither can happen the person is told. */
export function installDesktopUpdate(): void {
  stopAwaitingFailure?.();
  stopAwaitingFailure = listenToHost("ipcListenOnUpdateError", () => {
    stopAwaitingFailure?.();
    toast.error(translate("The update could not be installed. Please try again."));
  });
  sendToHost("requestQuitAndInstall");
}

let stopAwaitingFailure: (() => void) | undefined;

/** For when the application has been asked to take an update: nobody is asked in turn. */
export async function runRequestedClientUpdate(): Promise<void> {
  if ((await awaitDesktopUpdateCheck()) === "update-available") installDesktopUpdate();
}

const CHECKING = "checkingForUpdates";
let lastRun = 0;

/** Closing the first message gives the check up. An update that is found says so itself, in every window. */
export async function checkForDesktopUpdateWithToasts(ask = askHostForUpdates): Promise<void> {
  const isChecking = () => shownToasts.getNonReactive().some(({ id }) => id === CHECKING);
  if (isChecking()) return;
  const run = ++lastRun;
  toast.info(translate("Checking for updates…"), { id: CHECKING, autoClose: false });
  const outcome = await awaitDesktopUpdateCheck(ask);
  if (run !== lastRun || !isChecking()) return;
  toast.dismiss(CHECKING);
  if (outcome === "update-not-available") toast.success(translate("You're already up to date!"));
  if (outcome === "update-error") toast.error(translate("Failed to check for updates. Please try again."));
  if (outcome === "timeout") {
    toast.error(
      translate(
        "Unable to successfully check for updates. Restart the app and attempt the update again. If the problem persists, please contact our support team for additional assistance.",
      ),
    );
  }
}

/** The version of that channel comes at once, also when it is an older one. */
export function changeReleaseChannel(channel: ReleaseChannel): void {
  storeReleaseChannel(channel);
  // An answer about the other channel is of no use any more.
  toast.dismiss(CHECKING);
  void checkForDesktopUpdateWithToasts(() => tellHostOfReleaseChannel(true));
}

/** The main process looks for updates there. `isChanged`: the person has just chosen it, and waits for its version. */
export function tellHostOfReleaseChannel(isChanged: boolean): void {
  const { _id, createdAt } = Accounts.user() ?? {};
  const channel = releaseChannel.getNonReactive();
  sendToHost("applyDesktopAppChannel", undefined, channel, isChanged, _id, createdAt?.getTime());
}
