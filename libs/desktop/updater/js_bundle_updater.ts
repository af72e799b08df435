import { backendBaseUrl } from "#libs/shared/env.ts";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import type { Shell } from "#libs/shell/shell.ts";
import type { SettingsStore } from "../settings_store.ts";
import { isCreationTime } from "../signed_in_user.ts";
import type { AppWindows } from "../windows/app_windows.ts";
import { makeDesktopPostRequest } from "./backend_request.ts";
import { fetchBundle } from "./bundle_archive.ts";
import type { NativeUpdater } from "./native_updater.ts";
import { isVersion, type PageBuilds } from "./page_builds.ts";
import { UpdateLog } from "./update_log.ts";

export interface JsBundleUpdaterOptions {
  shell: Pick<Shell, "app" | "session">;
  settings: SettingsStore;
  windows: AppWindows;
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
  private hasGivenUpDownloads = false;
  private readonly checkForUpdatesLock = new SimpleFlag("checkForUpdatesLock");
  private readonly quitAndInstallLock = new SimpleFlag("quitAndInstallLock");

  constructor(private readonly options: JsBundleUpdaterOptions) {
    this.log = new UpdateLog({
      settings: options.settings,
      backendUrl: () => this.backendUrl,
      bundleVersion: () => options.builds.version,
      isEnabled: () => this.isEnabled(),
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

  /** For people who have just changed their release channel: takes its version of the application itself, and restarts. */
  async switchNativeVersion(): Promise<void> {
    try {
      if (!(await this.downloadNativeUpdate())) {
        return this.options.windows.broadcast("ipcListenOnUpdateNotAvailable");
      }
      this.options.builds.removeDownloads();
      await this.quitAndInstall();
    } catch (error) {
      console.error("update-error", (error as Error).message);
      this.options.windows.broadcast("ipcListenOnUpdateError");
    }
  }

  /** Installs what is waiting. Pages reload by themselves, once all that was written in them is safe. */
  async quitAndInstall(): Promise<void> {
    await this.quitAndInstallLock.runIfNotTrue(async () => {
      const { shell, settings, windows, native } = this.options;
      await shell.session.clearHttpCache();
      if (settings.get("nativeUpdateAvailable")) {
        await native.install();
        settings.delete("nativeUpdateAvailable");
        return shell.app.restart();
      }
      this.chooseBuild();
      await this.log.tell("QUITING_AND_UPDATING_JS_BUNDLE");
      windows.broadcast("ipcListenOnReloadApp");
    });
  }

  /** Before each page that loads for the first time. */
  chooseBuild(): void {
    try {
      this.options.builds.choose();
    } catch (error) {
      console.error("The downloaded build cannot be used", error);
      void this.log.tell("BUNDLE_APPLIED_FAILURE", error);
      this.removeDownloadsAndRestart();
    }
  }

  /** A part of the downloaded build is missing. */
  giveUpDownloadedBundle(): void {
    void this.log.tell("FILE_MISSING_ERROR");
    this.removeDownloadsAndRestart();
  }

  /** Whether anybody could offer an update. */
  get isOffered(): boolean {
    return this.backendUrl !== "" || this.options.native.isOffered;
  }

  isEnabled(): boolean {
    return this.options.settings.get("jsUpdaterEnabledByUser") ?? true;
  }

  setEnabled(isEnabled: boolean): void {
    this.options.settings.set("jsUpdaterEnabledByUser", isEnabled);
    this.options.windows.broadcast("ipcListenOnJsUpdaterEnabled", isEnabled);
  }

  private async check(): Promise<UpdateCheck> {
    const { builds, settings, windows } = this.options;
    // An application that works alone has only the makers' feed to ask.
    if (!this.backendUrl) return (await this.downloadNativeUpdate()) ? "available" : "none";
    void this.log.tell("CHECKING_FOR_UPDATE");
    const { major, version, url } = await this.askBackend();
    if (major && version) {
      await this.log.tell("MAJOR_UPDATE_AVAILABLE");
      return (await this.downloadNativeUpdate()) ? "available" : "none";
    }
    if (!version || !url) {
      await this.log.tell("NO_UPDATE_AVAILABLE");
      return "none";
    }
    if (!isVersion(version)) throw new Error(`Not a version: ${version}`);
    await this.log.tell("UPDATE_AVAILABLE");
    if (!builds.has(version)) {
      await this.log.tell("BUNDLE_DOWNLOADING");
      await builds.add(version, (folder) => fetchBundle(url, folder));
      await this.log.tell("BUNDLE_DOWNLOADED");
    }
    settings.delete("nativeUpdateAvailable");
    windows.broadcast("ipcListenOnUpdateAvailable");
    return "available";
  }

  private async downloadNativeUpdate(): Promise<boolean> {
    const { native, settings, windows } = this.options;
    if (!(await native.download())) return false;
    settings.set("nativeUpdateAvailable", true);
    windows.broadcast("ipcListenOnUpdateAvailable");
    return true;
  }

  private async askBackend(): Promise<CheckReply> {
    const { shell, settings, builds } = this.options;
    const [userId, userCreatedAt] = [settings.get("userId"), settings.get("userCreatedAt")];
    const headers: Record<string, string> = { cap_kessaro_native_version: shell.app.version };
    if (builds.version) headers.js_bundle_version = builds.version;
    if (userId) headers.cap_kessaro_user_id = userId;
    if (userId && isCreationTime(userCreatedAt)) headers.cap_kessaro_user_created_at = String(userCreatedAt);
    const url = `${this.backendUrl}/capacitor_updates/check/electron`;
    const { data } = await makeDesktopPostRequest<CheckReply>(url, {}, { headers, timeout: CHECK_TIMEOUT_MS });
    return data;
  }

  /** Once a run, however many requests fail at the same time. */
  private removeDownloadsAndRestart(): void {
    if (this.hasGivenUpDownloads) return;
    this.hasGivenUpDownloads = true;
    if (!this.options.builds.removeDownloads()) return;
    void this.log.tell("CLEAR_BUNDLES");
    // Later: whoever has asked for a build may be about to load a window from it.
    setImmediate(() => this.options.shell.app.restart());
  }
}
