import { backendBaseUrl } from "#libs/shared/env.ts";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import type { Shell } from "#libs/shell/shell.ts";
import type { SettingsStore } from "../settings_store.ts";
import { isCreationTime } from "../signed_in_user.ts";
import type { AppWindowRegistry } from "../windows/app_windows.ts";
import { makeDesktopPostRequest } from "./backend_request.ts";
import { fetchBundle } from "./bundle_archive.ts";
import type { NativeUpdater } from "./native_updater.ts";
import { isVersion, type PageBuilds } from "./page_builds.ts";
import { UpdateLog } from "./update_log.ts";

export interface JsBundleUpdaterOptions {
  shell: Pick<Shell, "app" | "session" | "system">;
  settings: SettingsStore;
  windows: AppWindowRegistry;
  builds: PageBuilds;
  native: NativeUpdater;
}

export type UpdateCheck = "available" | "none" | "failed";

interface CheckReply {
  major?: boolean;
  version?: string;
  url?: string;
}

const CHECK_TIMEOUT_MS = 20_000;

/** Keeps the page up to date, without a new installation. */
export class JsBundleUpdater {
  readonly log: UpdateLog;
  private backendUrl = backendBaseUrl;
  private isClearingBuildOverrides = false;
  private nativeInstallRequested = false;
  private readonly checkForUpdatesLock = new SimpleFlag("checkForUpdatesLock");
  private readonly quitAndInstallLock = new SimpleFlag("quitAndInstallLock");

  constructor(private readonly options: JsBundleUpdaterOptions) {
    this.log = new UpdateLog({
      settings: options.settings,
      backendUrl: () => this.backendUrl,
      bundleVersion: () => options.builds.version,
      isEnabled: () => this.shouldEnableJSUpdater(),
    });
    // Only a download of this run is known to be whole.
    options.settings.delete("nativeUpdateAvailable");
    void this.log.tell("APP_STARTED");
  }

  setBackendUrl(url: string): void {
    if (url) this.backendUrl = url;
  }

  /** One after the other. Every window hears of an update that is ready to be installed. */
  checkForUpdates(): Promise<UpdateCheck> {
    return this.checkForUpdatesLock.withLock(async () => {
      try {
        return await this.check();
      } catch (error) {
        console.warn("Failed to fetch update: ", error);
        void this.log.tell("BUNDLE_DOWNLOAD_FAILED", error);
        return "failed";
      }
    });
  }

  /**
   * Downloads a new version of the application itself; answers whether there is one. `forceInstall` is for people who have
   * just changed their release channel: they get its version at once.
   */
  async checkForNativeUpdates(forceInstall = false): Promise<boolean> {
    const { native, builds, settings, windows } = this.options;
    if (!(await this.tellingOfFailure(native.download()))) {
      console.log("There is no newer version of the application");
      windows.broadcastToAppWindows("ipcListenOnUpdateNotAvailable");
      return false;
    }
    settings.set("nativeUpdateAvailable", true);
    windows.broadcastToAppWindows("ipcListenOnUpdateAvailable");
    if (forceInstall) {
      builds.removeDownloads();
      await this.quitAndInstall();
    }
    return true;
  }

  /** Installs what is waiting. Pages reload by themselves, once all that was written in them is safe. */
  async quitAndInstall(): Promise<void> {
    if (this.nativeInstallRequested) {
      const { app } = this.options.shell;
      // Somebody has kept a window then, and is ready now.
      if (!app.isQuitting) app.restart();
      return;
    }
    await this.quitAndInstallLock.runIfNotTrue(async () => {
      const { shell, settings, windows, native } = this.options;
      await this.tellingOfFailure(shell.session.clearHttpCache());
      if (settings.get("nativeUpdateAvailable")) {
        await this.tellingOfFailure(native.install());
        this.nativeInstallRequested = true;
        return shell.app.restart();
      }
      this.setBuildFolderPath();
      await this.log.tell("QUITING_AND_UPDATING_JS_BUNDLE");
      windows.broadcastToAppWindows("ipcListenOnReloadApp");
    });
  }

  /** Before the first window loads its page. */
  setBuildFolderPath(): void {
    try {
      this.options.builds.choose();
    } catch (error) {
      console.error("The downloaded build cannot be used", error);
      void this.log.tell("BUNDLE_APPLIED_FAILURE", error);
      this.clearBuildOverrides();
    }
  }

  /** A part of the downloaded build is missing. */
  giveUpDownloadedBundle(): void {
    void this.log.tell("FILE_MISSING_ERROR");
    this.clearBuildOverrides();
  }

  /** Whether anybody could offer an update. */
  get isOffered(): boolean {
    return this.backendUrl !== "" || this.options.native.isOffered;
  }

  shouldEnableJSUpdater(): boolean {
    return this.options.settings.get("jsUpdaterEnabledByUser") ?? true;
  }

  toggleJSUpdaterUserSetting(isEnabled = !this.options.settings.get("jsUpdaterEnabledByUser")): void {
    this.options.settings.set("jsUpdaterEnabledByUser", isEnabled);
    this.options.windows.broadcastToAppWindows("ipcListenOnJsUpdaterEnabled", isEnabled);
  }

  private async check(): Promise<UpdateCheck> {
    const { shell, builds, settings, windows } = this.options;
    // An application that works alone has only the makers' feed to ask.
    if (!this.backendUrl) return (await this.checkForNativeUpdates()) ? "available" : "none";
    void this.log.tell("CHECKING_FOR_UPDATE");
    const { major, version, url } = await this.askBackend();
    if (major && version) {
      await this.log.tell("MAJOR_UPDATE_AVAILABLE");
      return (await this.checkForNativeUpdates()) ? "available" : "none";
    }
    if (!version || !url) {
      if (!major) await this.log.tell("NO_UPDATE_AVAILABLE");
      return "none";
    }
    if (!isVersion(version)) throw new Error(`Not a version: ${version}`);
    await this.log.tell("UPDATE_AVAILABLE");
    // There is an update, so nobody may be told that all is up to date.
    if (!shell.system.isOnline()) return "failed";
    await this.log.tell("BUNDLE_DOWNLOADING");
    if (!builds.has(version)) {
      await builds.add(version, (folder) => fetchBundle(url, folder));
      await this.log.tell("BUNDLE_DOWNLOADED");
    }
    settings.delete("nativeUpdateAvailable");
    windows.broadcastToAppWindows("ipcListenOnUpdateAvailable");
    return "available";
  }

  private async tellingOfFailure<T>(work: Promise<T>): Promise<T> {
    try {
      return await work;
    } catch (error) {
      console.warn("update-error", (error as Error).message);
      this.options.windows.broadcastToAppWindows("ipcListenOnUpdateError");
      throw error;
    }
  }

  private async askBackend(): Promise<CheckReply> {
    const { shell, settings, builds } = this.options;
    const [userId, userCreatedAt] = [settings.get("userId"), settings.get("userCreatedAt")];
    const headers: Record<string, string> = { cap_kessaro_native_version: shell.app.version };
    if (builds.version) headers.js_bundle_version = builds.version;
    if (userId) headers.cap_kessaro_user_id = userId;
    if (userId && isCreationTime(userCreatedAt)) headers.cap_kessaro_user_created_at = String(userCreatedAt);
    const shown = Object.entries(headers).map(
      ([name, value]) => `${name}=${name.includes("_user_") ? "<set>" : value}`,
    );
    console.log("Checking for updates:", ...shown);
    const url = `${this.backendUrl}/capacitor_updates/check/electron`;
    const { data } = await makeDesktopPostRequest<CheckReply>(url, {}, { headers, timeout: CHECK_TIMEOUT_MS });
    return data;
  }

  /** Once a run, however many requests fail at the same time. */
  private clearBuildOverrides(): void {
    if (this.isClearingBuildOverrides) return;
    this.isClearingBuildOverrides = true;
    if (!this.options.builds.removeDownloads()) return;
    void this.log.tell("CLEAR_BUNDLES");
    // Later: whoever has asked for a build may be about to load a window from it.
    setImmediate(() => this.options.shell.app.restart());
  }
}
