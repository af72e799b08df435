import type { ShortcutActionId } from "../keys/default_keys.ts";
import { actionsForKey } from "../keys/key_bindings.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import type { CommandAction } from "./command_action.ts";
import { CommandLookup } from "./command_lookup.ts";
import { type CommandId, commandTable } from "./command_table.ts";
import { commandPalette } from "./needs.ts";
import { usableAction } from "./slash_command_controller.ts";
import { unlistedActions } from "./unlisted_actions.ts";

/** Runs the commands of lines and of the window by the user's keys. */
export const commandKeysOfTable = {
  run(event: KeyboardEvent, outline?: HierarchyEditorTreeController): boolean {
    if (!isCommandKey(event)) return false;
    const actions = actionsForKey(event);
    if (actions.length === 0) return false;
    const lookup = new CommandLookup(outline);
    if (actions.some((action) => paletteActions.has(action))) {
      commandPalette().open(lookup);
      return true;
    }
    for (const id of actions) {
      const action = actionOfKey(id, lookup);
      if (!action) continue;
      void action.run(lookup, event);
      return true;
    }
    return false;
  },
};

function actionOfKey(id: ShortcutActionId, lookup: CommandLookup): CommandAction | undefined {
  const command = idByKeycode.get(id);
  if (command) return usableAction(command, lookup);
  const action = unlistedActions[id];
  return action?.isOffered?.(lookup) === false ? undefined : action;
}

const paletteActions: ReadonlySet<ShortcutActionId> = new Set([
  "OpenOmnibarSlashCommands",
  "OpenCommandOmnibarSecondary",
]);

/** Others write text, whatever they may be bound to. */
function isCommandKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return ctrlKey || metaKey || altKey || key === "Tab" || /^F\d+$/.test(key);
}

const idByKeycode = new Map<ShortcutActionId, CommandId>();
for (const [id, { keycode }] of Object.entries(commandTable)) {
  if (keycode) idByKeycode.set(keycode, id as CommandId);
}
