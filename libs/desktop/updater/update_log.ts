import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import os from "node:os";
import { AppVersion } from "#libs/shared/app_version.ts";
import type { SettingsStore } from "../settings_store.ts";
import { makeDesktopPostRequest } from "./backend_request.ts";

export type UpdaterStatus =
  | "APP_STARTED"
  | "CHECKING_FOR_UPDATE"
  | "NO_UPDATE_AVAILABLE"
  | "MAJOR_UPDATE_AVAILABLE"
  | "UPDATE_AVAILABLE"
  | "BUNDLE_DOWNLOADING"
  | "BUNDLE_DOWNLOADED"
  | "BUNDLE_DOWNLOAD_FAILED"
  | "BUNDLE_APPLIED_FAILURE"
  | "CLEAR_BUNDLES"
  | "FILE_MISSING_ERROR"
  | "QUITING_AND_UPDATING_JS_BUNDLE";

export interface UpdateLogOptions {
  settings: SettingsStore;
  /** Empty: nothing is sent. */
  backendUrl(): string;
  bundleVersion(): string | undefined;
  isEnabled(): boolean;
}

const TIMEOUT_MS = 20_000;

/** Tells the backend how updates go on this computer. What cannot be sent yet waits; only the last of it counts. */
export class UpdateLog {
  private pendingUpdateStatus?: UpdaterStatus;

  constructor(private readonly options: UpdateLogOptions) {}

  /** Never fails. */
  async tell(updateStatus: UpdaterStatus, failure?: unknown): Promise<void> {
    const { settings, backendUrl, bundleVersion, isEnabled } = this.options;
    const [userId, userJsVersion] = [settings.get("userId"), bundleVersion()];
    if (!backendUrl()) return;
    this.pendingUpdateStatus = updateStatus;
    if (!userId || !userJsVersion) return;
    const status = {
      deviceId: deviceId(),
      userId,
      platform: "electron",
      userNativeVersion: AppVersion,
      userJsVersion,
      updateStatus,
      isJsUpdateEnabled: isEnabled(),
      extraInfo: failure === undefined ? undefined : JSON.stringify(describe(failure)),
      os: process.platform,
    };
    try {
      await makeDesktopPostRequest(`${backendUrl()}/capacitor_updates/log`, status, { timeout: TIMEOUT_MS });
      if (this.pendingUpdateStatus === updateStatus) this.pendingUpdateStatus = undefined;
    } catch (error) {
      console.warn("Failed to log the update status", error);
    }
  }

  /** To be called when the user has become known. */
  async pushPendingUpdateStatus(): Promise<void> {
    if (this.pendingUpdateStatus) await this.tell(this.pendingUpdateStatus);
  }
}

function describe(failure: unknown) {
  return failure instanceof Error ? { name: failure.name, message: failure.message } : failure;
}

/** The same from start to start, and nothing that could be read back. */
function deviceId(): string {
  return createHash("sha256").update(machineId()).digest("hex");
}

function machineId(): string {
  try {
    return readFileSync("/etc/machine-id", "utf8").trim();
  } catch {
    return os.hostname();
  }
}
