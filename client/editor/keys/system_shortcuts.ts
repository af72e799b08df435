import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import type { ShortcutActionId } from "./default_keys.ts";
import { keyboardShortcutSetting, keysOf } from "./key_bindings.ts";
import { spellCombination } from "./key_combinations.ts";

/** These work while another program has the focus, so it is the main process that listens for them, under these names. */
const hostIdsByAction = new Map<ShortcutActionId, string>([
  ["OperatingSystemQuickAdd", "operatingSystemQuickAddOpen"],
  ["OperatingSystemFocus", "operatingSystemFocus"],
]);

export const isSystemShortcut = (action: ShortcutActionId): boolean => hostIdsByAction.has(action);

/**
 * From now on the main process hears of keys that the user chooses, here or on another device. It goes on with the last ones, which
 * may be those of somebody who has signed out since.
 */
export function tellHostOfSystemShortcuts(): void {
  for (const [action, hostId] of hostIdsByAction) {
    let told: string | undefined;
    Tracker.autorun(() => {
      if (!keyboardShortcutSetting(action).getCollection().hasLoadedReactiveStore() || keysOf(action) === told) return;
      told = keysOf(action);
      sendToHost("changeGlobalShortcut", hostId, toAccelerator(told));
    }, action);
  }
}

const hostNames: Readonly<Record<string, string>> = {
  mod: "CommandOrControl",
  ctrl: "Control",
  opt: "Alt",
  meta: "Super",
  arrowleft: "Left",
  arrowright: "Right",
  arrowup: "Up",
  arrowdown: "Down",
  " ": "Space",
  "+": "Plus",
};

/** A combination as the main process reads it, or false for none. */
export function toAccelerator(keys: string): string | false {
  return spellCombination(keys, hostNames) || false;
}
