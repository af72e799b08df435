import { CachedReading } from "#client/settings/cached_reading.ts";
import { createSetting, type SettingDefinition } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { defaultKeys, type ShortcutActionId, shortcutActionIds } from "./default_keys.ts";
import { combinationsOf, type KeyPress, normalizeCombination } from "./key_combinations.ts";

/** What the user has chosen for an action: nothing yet, or "" for no key at all. */
export function keyboardShortcutSetting(action: ShortcutActionId): SettingDefinition<string | undefined> {
  return createSetting<string>({ key: `keyboardShortcut.${action}`, syncType: SettingSyncType.Sync });
}

/** The combination that runs the action now. Reactive. */
export function keysOf(action: ShortcutActionId): string {
  return keyboardShortcutSetting(action).get() ?? defaultKeys[action];
}

export function matchesShortcutAction(event: KeyPress, action: ShortcutActionId): boolean {
  const keys = keysOf(action);
  return keys !== "" && combinationsOf(event).includes(normalizeCombination(keys));
}

/** All actions with this key, in the order of the table. Which one is meant depends on where it was pressed. */
export function actionsForKey(event: KeyPress): readonly ShortcutActionId[] {
  const actionsByKeys = bindings.get();
  return combinationsOf(event).flatMap((keys) => actionsByKeys.get(keys) ?? []);
}

const bindings = new CachedReading(() => {
  const actionsByKeys = new Map<string, ShortcutActionId[]>();
  for (const action of shortcutActionIds) {
    const keys = normalizeCombination(keysOf(action));
    if (keys) actionsByKeys.set(keys, [...(actionsByKeys.get(keys) ?? []), action]);
  }
  return actionsByKeys;
}, "key bindings");

const hintNames: Readonly<Record<string, string>> = {
  opt: "Alt",
  arrowleft: "ArrowLeft",
  arrowright: "ArrowRight",
  arrowup: "ArrowUp",
  arrowdown: "ArrowDown",
};

/** For `KeyHint` and the `shortcut` of menus. Nothing for an action without a key. */
export function keyHintOf(action: ShortcutActionId): string | undefined {
  const names = keysOf(action)
    .split(/\+(?!$)/)
    .map((name) => hintNames[name] ?? name.charAt(0).toUpperCase() + name.slice(1));
  return names.join("+") || undefined;
}
