import { toast } from "#client/ui/popups/toast.ts";
import type { ShortcutActionId } from "../keys/default_keys.ts";
import { isDialogOpen, shouldIgnoreGlobalKeyEvent } from "../keys/global_key_guard.ts";
import { actionsForKey } from "../keys/key_bindings.ts";
import { isCommandKey } from "../keys/key_combinations.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import { getActiveOrFirstHierarchyEditorTree } from "../outline/outlines_on_screen.ts";
import type { CommandAction } from "./command_action.ts";
import { CommandLookup } from "./command_lookup.ts";
import { commandPalette } from "./needs.ts";
import { commandOfAction, rowOfCommand, usableAction, whyThereIsNoRoom } from "./slash_command_controller.ts";
import { unlistedActions } from "./unlisted_actions.ts";

/** Runs the commands of lines and of the window by the user's keys. Without an outline, the key came from outside any line. */
export const commandKeysOfTable = {
  run(event: KeyboardEvent, outline?: HierarchyEditorTreeController): boolean {
    const actions = actionsMeantBy(event, outline);
    if (actions.length === 0) return false;
    const lookup = outline
      ? new CommandLookup(outline)
      : new CommandLookup(getActiveOrFirstHierarchyEditorTree()?.controller, { withoutLines: true });
    if (actions.some((action) => paletteActions.includes(action))) {
      if (!event.repeat) commandPalette().open(lookup);
      return true;
    }
    for (const id of actions) {
      const action = actionOfKey(id, lookup);
      if (!action) continue;
      if (!event.repeat || actionsWhileHeld.includes(id)) void action.run(lookup);
      return true;
    }
    if (outline && lookup.isEditable && actions.some((id) => keysOfLines.includes(id))) return true;
    const reason = actions.flatMap(commandOfAction).flatMap((id) => (id && whyThereIsNoRoom(id, lookup)) || [])[0];
    if (reason) toast.info(reason, { id: "no-room" });
    return reason !== undefined;
  },
};

/**
 * Keys of lines that have nowhere to go, or none below them to close. The browser would answer them with a jump, and a title,
 * which is no to-do, would be cut in two.
 */
const keysOfLines: readonly ShortcutActionId[] = [
  "Collapse",
  "Expand",
  "Indent",
  "Outdent",
  "SwapUp",
  "SwapDown",
  "ToggleTodoStatus",
];

/** A key that is held goes on with these. All else happens once: a hand that trembles would get thirty new documents. */
const actionsWhileHeld: readonly ShortcutActionId[] = [
  ...keysOfLines.filter((action) => action !== "ToggleTodoStatus"),
  "AddLineBreak",
  "ResizePaneLeft",
  "ResizePaneRight",
  "ResizePaneUp",
  "ResizePaneDown",
];

/** A plain key writes text, whatever it is bound to, unless nobody listens for text. Nothing happens behind a dialog. */
export function actionsMeantBy(
  event: KeyboardEvent,
  outline?: HierarchyEditorTreeController,
): readonly ShortcutActionId[] {
  if (!isCommandKey(event) && (outline || shouldIgnoreGlobalKeyEvent(event))) return [];
  const actions = actionsForKey(event);
  if (actions.length === 0 || !isDialogOpen()) return actions;
  const isForLine = (action: ShortcutActionId) => {
    const command = commandOfAction(action);
    return !command || !rowOfCommand(command).isOmnibarOnly;
  };
  return actions.filter((action) => actionsWithDialog.includes(action) || (outline && isForLine(action)));
}

function actionOfKey(id: ShortcutActionId, lookup: CommandLookup): CommandAction | undefined {
  const command = commandOfAction(id);
  if (command) return usableAction(command, lookup);
  const action = unlistedActions[id];
  return action?.isOffered?.(lookup) === false ? undefined : action;
}

const paletteActions: readonly ShortcutActionId[] = ["OpenOmnibarSlashCommands", "OpenCommandOmnibarSecondary"];
/** Their own dialog takes the place of the one that is open. */
const actionsWithDialog: readonly ShortcutActionId[] = [...paletteActions, "OpenDocument", "ToggleHelp"];
