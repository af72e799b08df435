import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { CachedReading } from "#client/settings/cached_reading.ts";
import { createSetting, NOT_FOR_UNDO, type SettingDefinition } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { defaultKeysOf, placeOfAction, type ShortcutActionId, shortcutActionIds } from "./default_keys.ts";
import {
  combinationsOf,
  type KeyPress,
  matchesKeyCombination,
  normalizeCombination,
  spellCombination,
} from "./key_combinations.ts";

/** What the user has chosen for an action: nothing yet, "" for no key at all, or null for the default once more. */
export function keyboardShortcutSetting(action: ShortcutActionId): SettingDefinition<string | null | undefined> {
  return createSetting<string | null>({ key: `keyboardShortcut.${action}`, syncType: SettingSyncType.Sync });
}

/** The combination that runs the action now. Reactive. */
export function keysOf(action: ShortcutActionId): string {
  return keyboardShortcutSetting(action).get() ?? defaultKeysOf(action);
}

/** Null for its default. Answers the actions of the same place that had these keys, and have none now. */
export function bindKeys(action: ShortcutActionId, keys: string | null): ShortcutActionId[] {
  const place = placeOfAction(action);
  const holders = bindings.get().get(normalizeCombination(keys ?? defaultKeysOf(action))) ?? [];
  const losers = holders.filter((other) => other !== action && placeOfAction(other) === place);
  for (const loser of losers) void keyboardShortcutSetting(loser).set("", NOT_FOR_UNDO);
  void keyboardShortcutSetting(action).set(keys, NOT_FOR_UNDO);
  return losers;
}

export function matchesShortcutAction(event: KeyPress, action: ShortcutActionId): boolean {
  return matchesKeyCombination(keysOf(action))(event);
}

/** All actions with this key, in the order of the table. Which one is meant depends on where it was pressed. */
export function actionsForKey(event: KeyPress): readonly ShortcutActionId[] {
  const actionsByKeys = bindings.get();
  return combinationsOf(event).flatMap((keys) => actionsByKeys.get(keys) ?? []);
}

const bindings = new CachedReading(() => {
  const actionsByKeys = new Map<string, ShortcutActionId[]>();
  for (const action of shortcutActionIds()) {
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
  " ": "Space",
};

/** For `KeyHint` and the `shortcut` of menus. Nothing for an action without a key. */
export function keyHintOf(action: ShortcutActionId): string | undefined {
  return toKeyHint(keysOf(action)) || undefined;
}

export function toKeyHint(keys: string): string {
  return spellCombination(keys, hintNames);
}

/** In a view component: follows what the user chooses. */
export function useKeyHint(action: ShortcutActionId): string | undefined {
  return useTrackerReactive(() => keyHintOf(action), [action], "useKeyHint");
}
