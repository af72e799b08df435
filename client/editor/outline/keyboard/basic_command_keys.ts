/*
 * Turns a pressed key combination into an outline command, through a table built once from the
 * default keys of a few editing actions. `run` tells the caller whether the key was taken, so that
 * other handling can go on when it was not.
 */
import { defaultKeysOf, type ShortcutActionId } from "../../keys/default_keys.ts";
import { combinationsOf, normalizeCombination } from "../../keys/key_combinations.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";

type Command = (outline: HierarchyEditorTreeController) => unknown;

const commandsByAction: Partial<Record<ShortcutActionId, Command>> = {
  Indent: (outline) => outline.indent(),
  Outdent: (outline) => outline.outdent(),
  SwapUp: (outline) => outline.shift(-1),
  SwapDown: (outline) => outline.shift(1),
  Collapse: (outline) => outline.toggleCollapse("collapse"),
  Expand: (outline) => outline.toggleCollapse("expand"),
  DeleteZib: (outline) => outline.removeZibs(),
};
/**
 * Normalized like the combinations of an event, or the lookup would miss.
 */
const commandsByKeys = new Map(
  Object.entries(commandsByAction).map(([action, command]) => [
    normalizeCombination(defaultKeysOf(action as ShortcutActionId)),
    command,
  ]),
);

/** With their default keys. Works until the commands with the user's own bindings are there. */
export const basicCommandKeys = {
  run(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean {
    // One event can stand for several combinations; the first with a command wins.
    const keys = combinationsOf(event).find((each) => commandsByKeys.has(each));
    if (keys === undefined) return false;
    void commandsByKeys.get(keys)!(outline);
    return true;
  },
};
