import { keepBrowserKeysAway, keepBrowserMenuAway } from "#client/editor/commands/browser_keys.ts";
import { actionsMeantBy, commandKeysOfTable } from "#client/editor/commands/command_keys.ts";
import { featureCommands } from "#client/editor/commands/needs.ts";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { tellHostOfSystemShortcuts } from "#client/editor/keys/system_shortcuts.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { recordShortcutUsage } from "#client/settings/usage/shortcut_usage.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { textFields } from "#client/ui/popups/layer_focus.ts";
import { pageUndo } from "#client/ui/registries/page_undo.ts";
import { createMenu } from "#client/window/documents/create_menu.ts";
import { reloadUnlessWordsAreLost } from "#client/window/leaving/reload.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { goToPane } from "#client/window/panes/pane_carets.ts";
import { paneControllers } from "#client/window/panes/pane_focus.ts";
import { focusNextRegion } from "#client/window/screen/window_regions.ts";
import { panes, tabs } from "#client/window/tabs/window_tabs.ts";
import type { PaneDescriptor } from "#client/window/tabs/window_tree.ts";
import { provide } from "#libs/shared/service.ts";
import { listedCommands } from "./listed_commands.ts";
import { showMenuAt, windowCommands } from "./window_commands.ts";

/** Their names are those of all settings. */
const settingsCommands = async () => (await import("#client/pages/settings/settings_commands.ts")).settingsCommands();

type KeyAction = [key: ShortcutActionId, run: () => void];

const windowKeys: KeyAction[] = [
  ["OpenCreateMenu", () => showMenuAt("create-menu", createMenu())],
  ["SwitchToNextTab", () => tabs.switchBy(1)],
  ["SwitchToPreviousTab", () => tabs.switchBy(-1)],
  ["CycleTabForward", () => tabs.switchBy(1)],
  ["CycleTabBackward", () => tabs.switchBy(-1)],
  ...Array.from({ length: 10 }, (_, i): KeyAction => {
    return [`SwitchToTab${i + 1}` as ShortcutActionId, () => tabs.tabs[i] && tabs.switchToTab(tabs.tabs[i].id)];
  }),
];

/** Keys that work everywhere in the window. What an outline or a field has dealt with does not arrive here. */
export function listenToGlobalKeys(): void {
  provide(featureCommands, { actions: windowCommands, listOthers: listedCommands, loadOthers: settingsCommands });
  addEventListener("keydown", (event) => {
    if (!event.defaultPrevented && run(event)) event.preventDefault();
  });
  keepBrowserKeysAway();
  keepBrowserMenuAway();
  tellHostOfSystemShortcuts();
}

const WITH_UNDO_OF_THEIR_OWN = `${textFields}, [role=dialog]`;

/** While nobody writes anywhere, the document in front takes back what was done in it. */
function undoOrRedo(event: KeyboardEvent): boolean {
  const { altKey, ctrlKey, metaKey, shiftKey, target } = event;
  const letter = letterOfKey(event);
  if (altKey || !(ctrlKey || metaKey) || (letter !== "z" && letter !== "y")) return false;
  if (target instanceof Element && target.closest(WITH_UNDO_OF_THEIR_OWN)) return false;
  const { focusedPaneId } = panes;
  if (!focusedPaneId) return undoOrRedoOnPage(letter === "y" || shiftKey);
  // A document whose beginning was taken back has no outline, and comes back by the same keys.
  const outline = paneControllers.getNonReactive(focusedPaneId);
  const isRedo = letter === "y" || shiftKey;
  if (!outline && isDrawnOn(panes.focusedPane, isRedo)) return false;
  if (outline) void (isRedo ? outline.redo() : outline.undo());
  else void undoOrRedoWithoutOutline(isRedo);
  recordShortcutUsage(isRedo ? "Redo" : "Undo");
  return true;
}

/**
 * A drawing takes its strokes back itself, and a PDF all that was made on it. The notes would take back the whole of a new one, and
 * lines that were written beside it.
 */
function isDrawnOn(pane: PaneDescriptor | undefined, isRedo: boolean): boolean {
  const isInCanvas = FocusManager.getFocusedElementId()?.some((step) => step.blockUndoRedo && step.key === pane?.zibId);
  if (!isInCanvas) return false;
  const { redo, undo } = undoHistory.describe();
  const last = (isRedo ? redo : undo).at(-1);
  const isNew = !isRedo && last?.writes.some(({ before, id }) => id === pane!.zibId && !before) === true;
  const isOfLines = (last?.focusBefore as { rootId?: string } | undefined)?.rootId !== undefined;
  const zib = findZib(pane!.zibId);
  return isNew || zib?.isDrawing() === true || (zib !== undefined && isOfLines);
}

let hasUndoneOnPage = false;

/** Such as a course, which shows no document. A page that went with what was taken back comes back the same way. */
function undoOrRedoOnPage(isRedo: boolean): boolean {
  const { redo, undo } = undoHistory.describe();
  const isConcerned = pageUndo.concerns((isRedo ? redo : undo).at(-1)?.writes ?? []);
  if (!isConcerned && !(isRedo && hasUndoneOnPage)) return false;
  hasUndoneOnPage = !isRedo;
  void undoOrRedoWithoutOutline(isRedo, { staysHere: isConcerned });
  return true;
}

async function undoOrRedoWithoutOutline(isRedo: boolean, options?: { staysHere: boolean }): Promise<void> {
  const { writeAllEdits } = await import("#client/editor/outline/notes/write_queue.ts");
  await writeAllEdits();
  // What was typed beside a PDF a moment ago is a step only now.
  const { focusedPane } = panes;
  if (focusedPane && isDrawnOn(focusedPane, isRedo)) return;
  await (isRedo ? undoHistory.redo(options) : undoHistory.undo(options));
}

function run(event: KeyboardEvent): boolean {
  if (undoOrRedo(event)) return true;
  if ((event.ctrlKey || event.metaKey) && !event.shiftKey && letterOfKey(event) === "r") {
    void reloadUnlessWordsAreLost("mod+r");
    return true;
  }
  if (event.key === "F6") {
    focusNextRegion(event.shiftKey ? -1 : 1);
    return true;
  }
  if (event.key === "F10" && event.shiftKey) {
    // For keyboards without a key for the menu.
    event.target?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
    return true;
  }
  if (
    event.key === "ArrowDown" &&
    event.target === document.body &&
    panes.focusedPaneId &&
    !(event.ctrlKey || event.metaKey)
  ) {
    void goToPane(panes.focusedPaneId);
    return true;
  }
  const actions = actionsMeantBy(event);
  if (actions.length === 0) return false;
  const windowKey = windowKeys.find(([action]) => actions.includes(action));
  if (!windowKey) return commandKeysOfTable.run(event);
  windowKey[1]();
  recordShortcutUsage(windowKey[0]);
  return true;
}
