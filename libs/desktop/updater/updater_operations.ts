import { backendBaseUrl } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import type { Shell, ShellWindow } from "#libs/shell/shell.ts";
import type { PageIpc } from "../page_ipc.ts";
import type { SettingsStore } from "../settings_store.ts";
import { storeUpdaterUser } from "../signed_in_user.ts";
import type { AppWindowRegistry } from "../windows/app_windows.ts";
import type { JsBundleUpdater } from "./js_bundle_updater.ts";
import type { NativeUpdater } from "./native_updater.ts";

export interface UpdaterOperationsOptions {
  ipc: PageIpc;
  shell: Pick<Shell, "app">;
  settings: SettingsStore;
  windows: AppWindowRegistry;
  updater: JsBundleUpdater;
  native: NativeUpdater;
}

/** The backend that offers builds to people who try out the next ones. */
const BACKEND_BETA_URL = process.env.KESSARO_BETA_BACKEND || backendBaseUrl;

/** What the page may ask of the updaters. */
export function registerUpdaterOperations(options: UpdaterOperationsOptions): void {
  const { ipc, shell, settings, windows, updater, native } = options;

  ipc.on("requestUpdateCheck", ({ window }) => checkFor(window));
  ipc.on("requestQuitAndInstall", () => updater.quitAndInstall());
  ipc.on("setJsUpdaterEnabled", (_sender, isEnabled) => {
    updater.toggleJSUpdaterUserSetting(isEnabled);
    shell.app.restart();
  });

  // Only on macOS can a program have been made for another processor than the computer's.
  ipc.on("requestMacArchitectureCheck", ({ window }) => windows.notify(window, "ipcListenOnMacArchitecture", false));

  ipc.on("applyDesktopAppChannel", async ({ window }, betaSwitch, channel, isForced, userId, userCreatedAt) => {
    storeUpdaterUser(settings, userId, userCreatedAt);
    await updater.log.pushPendingUpdateStatus();
    setAutoUpdaterChannel(betaSwitch, channel);
    if (isForced) await changeVersionFor(window);
    else if (updater.isOffered && updater.shouldEnableJSUpdater())
      console.log("checkForUpdates result jsUpdater", await updater.checkForUpdates());
  });

  function setAutoUpdaterChannel(betaSwitch?: string, channel?: string): void {
    const isBeta = !launchFacts.isStaging && (channel === "Beta" || betaSwitch === "true");
    const isAlpha = !launchFacts.isStaging && channel === "Alpha";
    updater.setBackendUrl(isBeta ? BACKEND_BETA_URL : backendBaseUrl);
    native.channel = isAlpha ? "alpha" : isBeta ? "beta" : "latest";
  }

  /** The user has just changed the channel and wants to see it. */
  async function changeVersionFor(window: ShellWindow): Promise<void> {
    console.log("Changing to the release channel", native.channel);
    // Where a package manager looks after the application, only the page can change.
    if (native.isOffered) await updater.checkForNativeUpdates(true);
    else await checkFor(window);
  }

  /** Every window hears of an update that is ready; only the one that asked, that there is none. */
  async function checkFor(window: ShellWindow): Promise<void> {
    const result = await updater.checkForUpdates();
    console.log("checkForUpdates result jsUpdater", result);
    if (result === "none") windows.notify(window, "ipcListenOnUpdateNotAvailable");
    if (result === "failed") windows.notify(window, "ipcListenOnUpdateError");
  }
}
