/*
 * Logs gamepads as they come and go, and offers the plugin for them in a notice, which a synced
 * setting keeps from appearing again.
 */
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { plugins } from "#client/window/needs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

const PLUGIN_ID = "gamepad";

const hasSeenNotice = createSetting({
  key: "hasSeenInstallGamepadPluginNotice",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** Who connects a gamepad hears once that cards can be answered with it. Listening wakes the system's gamepad service. */
export function watchForGamepads(): void {
  if (!backendBaseUrl) return;
  addEventListener("gamepaddisconnected", ({ gamepad }) => addInMemoryLog("gamepad", "disconnected", gamepad.id));
  addEventListener("gamepadconnected", async ({ gamepad }) => {
    addInMemoryLog("gamepad", "connected", gamepad.id);
    // The setting is read from the database at each connection, so a notice already seen on
    // another device counts once it has synced.
    if ((await hasSeenNotice.getFromDb()) || plugins().installed(PLUGIN_ID)) return;
    toast.info(translate("Install the gamepad plugin to use your gamepad with Kessaro."), {
      id: PLUGIN_ID,
      autoClose: false,
      action: { label: translate("Install"), run: () => void install() },
    });
    // Showing the notice is enough to count as seen, whether or not it is closed or followed.
    await hasSeenNotice.set(true, NOT_FOR_UNDO);
  });
}

async function install(): Promise<void> {
  // The marketplace is loaded only when somebody asks for the plugin, which keeps it out of the
  // start.
  await (await import("#client/plugins/marketplace/plugin_marketplace.tsx")).openPluginById(PLUGIN_ID);
}
