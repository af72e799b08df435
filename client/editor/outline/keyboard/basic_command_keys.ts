import { Env } from "#libs/shared/env.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";

type Command = (outline: HierarchyEditorTreeController) => unknown;

/** By modifiers and key. `mod` is Command on Apple's keyboards and Control elsewhere. */
const commands: Readonly<Record<string, Command>> = {
  tab: (outline) => outline.indent(),
  "shift+tab": (outline) => outline.outdent(),
  "alt+shift+arrowup": (outline) => outline.shift(-1),
  "alt+shift+arrowdown": (outline) => outline.shift(1),
  "mod+arrowup": (outline) => outline.toggleCollapse("collapse"),
  "mod+arrowdown": (outline) => outline.toggleCollapse("expand"),
  "mod+shift+backspace": (outline) => outline.removeZibs(),
};

/** Works until the commands with the user's own bindings are there. */
export const basicCommandKeys = {
  run(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean {
    const command = commands[nameOf(event)];
    if (!command) return false;
    void command(outline);
    return true;
  },
};

function nameOf(event: KeyboardEvent): string {
  const isMod = Env.os.isLikeMac ? event.metaKey : event.ctrlKey;
  const modifiers = [isMod && "mod", event.altKey && "alt", event.shiftKey && "shift"].filter(Boolean);
  return [...modifiers, event.key.toLowerCase()].join("+");
}
