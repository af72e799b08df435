import { NAVIGATION_HISTORY_TAG } from "#libs/shared/ipc_channels.ts";
import type { ShellWindow } from "#libs/shell/shell.ts";
import type { SettingsStore } from "../settings_store.ts";

/**
 * The page alone goes back and forward. The browser keeps a history of its own, which must stay empty, or its gestures
 * would lead to pages that the application has left long ago.
 */
export class NativeHistory {
  constructor(private readonly settings: SettingsStore) {}

  async clear(window: ShellWindow, reason: string): Promise<void> {
    if (window.destroyed) return;
    await this.log("clear native navigation history: before", window, { reason });
    // It may close at any of these waits.
    if (window.destroyed) return;
    await window.clearHistory();
    await this.log("clear native navigation history: after", window, { reason });
  }

  /** Only while somebody looks for a fault in the navigation: the lines hold the addresses of notes. */
  async log(message: string, window: ShellWindow, data: Record<string, unknown>): Promise<void> {
    if (!this.isDebugging() || window.destroyed) return;
    console.log(NAVIGATION_HISTORY_TAG, message, { ...data, address: window.address(), ...(await window.history()) });
  }

  private isDebugging(): boolean {
    const setting = this.settings.get("debugNavigationHistory");
    return process.env.KESSARO_DEBUG_NAVIGATION_HISTORY === "true" || setting === true || setting === "true";
  }
}
