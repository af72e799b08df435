import { keepBrowserKeysAway } from "#client/editor/commands/browser_keys.ts";
import { commandKeysOfTable } from "#client/editor/commands/command_keys.ts";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createMenu } from "../documents/create_menu.ts";
import { paneOutlines } from "../panes/pane_focus.ts";
import { reloadPage } from "../routes/reload.ts";
import { focusNextRegion } from "../screen/window_regions.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";
import { showMenuAt } from "./window_commands.ts";

type KeyAction = [key: ShortcutActionId, run: () => void];

const windowKeys: KeyAction[] = [
  ["OpenCreateMenu", () => showMenuAt("create-menu", createMenu())],
  ["SwitchToNextTab", () => tabs.switchBy(1)],
  ["SwitchToPreviousTab", () => tabs.switchBy(-1)],
  ["CycleTabForward", () => tabs.switchBy(1)],
  ["CycleTabBackward", () => tabs.switchBy(-1)],
  ...Array.from({ length: 10 }, (_, i): KeyAction => {
    return [`SwitchToTab${i + 1}` as ShortcutActionId, () => tabs.tabs[i] && tabs.switchTo(tabs.tabs[i].id)];
  }),
];

/** Keys that work everywhere in the window. What an outline or a field has dealt with does not arrive here. */
export function listenToGlobalKeys(): void {
  addEventListener("keydown", (event) => {
    if (!event.defaultPrevented && run(event)) event.preventDefault();
  });
  keepBrowserKeysAway();
}

const WITH_UNDO_OF_THEIR_OWN = "input, textarea, [contenteditable=true], [role=dialog]";

/** While nobody writes anywhere, the document in front takes back what was done in it. */
function undoOrRedo({ altKey, ctrlKey, key, metaKey, shiftKey, target }: KeyboardEvent): boolean {
  const letter = key.toLowerCase();
  if (altKey || !(ctrlKey || metaKey) || (letter !== "z" && letter !== "y")) return false;
  if (target instanceof Element && target.closest(WITH_UNDO_OF_THEIR_OWN)) return false;
  const { focusedPaneId } = panes;
  if (!focusedPaneId) return false;
  // A document whose beginning was taken back has no outline, and comes back by the same keys.
  const history = paneOutlines.getNonReactive(focusedPaneId)?.controller ?? undoHistory;
  void (letter === "y" || shiftKey ? history.redo() : history.undo());
  return true;
}

function run(event: KeyboardEvent): boolean {
  if (undoOrRedo(event)) return true;
  if ((event.ctrlKey || event.metaKey) && !event.shiftKey && event.key === "r") {
    reloadPage("mod+r");
    return true;
  }
  if (event.key === "F6") {
    focusNextRegion(event.shiftKey ? -1 : 1);
    return true;
  }
  const windowKey = windowKeys.find(([action]) => matchesShortcutAction(event, action));
  if (!windowKey) return commandKeysOfTable.run(event);
  windowKey[1]();
  return true;
}
