import { commandKeysOfTable } from "#client/editor/commands/command_keys.ts";
import type { ShortcutActionId } from "#client/editor/commands/default_keys.ts";
import { matchesShortcutAction } from "#client/editor/commands/key_bindings.ts";
import { reloadPage } from "../routes/reload.ts";
import { tabs } from "../tabs/window_tabs.ts";

type KeyAction = [key: ShortcutActionId, run: () => void];

const tabKeys: KeyAction[] = [
  ["SwitchToNextTab", () => tabs.switchBy(1)],
  ["SwitchToPreviousTab", () => tabs.switchBy(-1)],
  ...Array.from({ length: 9 }, (_, i): KeyAction => {
    return [`SwitchToTab${i + 1}` as ShortcutActionId, () => tabs.tabs[i] && tabs.switchTo(tabs.tabs[i].id)];
  }),
];

/** Keys that work everywhere in the window. What an outline or a field has dealt with does not arrive here. */
export function listenToGlobalKeys(): void {
  addEventListener("keydown", (event) => {
    if (!event.defaultPrevented && run(event)) event.preventDefault();
  });
}

function run(event: KeyboardEvent): boolean {
  if ((event.ctrlKey || event.metaKey) && !event.shiftKey && event.key === "r") {
    reloadPage("mod+r");
    return true;
  }
  const tabKey = tabKeys.find(([action]) => matchesShortcutAction(event, action));
  if (!tabKey) return commandKeysOfTable.run(event);
  tabKey[1]();
  return true;
}
