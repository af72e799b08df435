import { translate } from "#client/runtime/translate.ts";
import { doInTurn } from "#client/ui/focus/held_keys.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import type { HierarchyEditorTreeController } from "../controller.ts";

/** The browser's own menu offers these for text that can be edited, and whole lines are none. */
export function openSelectedLinesMenu(event: MouseEvent, outline: HierarchyEditorTreeController): void {
  const { readOnly } = outline;
  // As by the key: the menu has to be gone, and the lines to have the focus back.
  const run = (command: "copy" | "cut") => () => setTimeout(() => doInTurn(() => document.execCommand(command)));
  showContextMenu(event, [
    { label: translate("Cut"), shortcut: "Mod+X", disabled: readOnly, action: run("cut") },
    { label: translate("Copy"), shortcut: "Mod+C", action: run("copy") },
    "divider",
    {
      label: translate("Delete"),
      shortcut: "Delete",
      disabled: readOnly,
      action: () => void outline.removeZibs(outline.focus.selectedNodes),
    },
  ]);
}
