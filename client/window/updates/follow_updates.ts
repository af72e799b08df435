import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { listenToHost, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { installDesktopUpdate, tellHostOfReleaseChannel } from "./update_check.ts";

/** Whether the main process looks for updates by itself. */
export const areUpdatesAutomatic = new ReactiveVar<boolean>(true, Object.is, "areUpdatesAutomatic");

/** Says whose application this is and from which channel its updates come, and offers each update that is ready. */
export function followUpdates(): void {
  const { _id, createdAt } = Accounts.user() ?? {};
  sendToHost("reportSignedInUser", _id, createdAt?.getTime());
  if (!launchFacts.canUpdate) return;
  listenToHost("ipcListenOnUpdateAvailable", offerUpdate);
  listenToHost("ipcListenOnJsUpdaterEnabled", (isEnabled) => areUpdatesAutomatic.set(isEnabled));
  // What nobody listens to is kept, and would pass for the answer to the first check that the person asks for.
  for (const outcome of ["ipcListenOnUpdateNotAvailable", "ipcListenOnUpdateError"] as const)
    listenToHost(outcome, () => {});
  tellHostOfReleaseChannel(false);
}

const OFFER = "updateAvailable";

/** Nothing is installed unasked: the person may be in the middle of something. */
function offerUpdate(): void {
  toast.info(translate("A new version of Kessaro is ready."), {
    id: OFFER,
    autoClose: false,
    action: { label: translate("Update now"), run: () => void installUnlessRecording() },
  });
}

/** From the moment when the main process knows of the press, a window that opens has to wait for all others. */
async function installUnlessRecording(): Promise<void> {
  const { recordingLock } = await import("#client/audio/recording/recording_queue.ts");
  if (!(await recordingLock.anyTabHoldingLock())) return installDesktopUpdate();
  toast.info(translate("The update has to wait until your recording has ended."), { id: OFFER });
  await recordingLock.waitUntilNoTabHolding();
  offerUpdate();
}
