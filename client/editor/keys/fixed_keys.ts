/*
 * Holds a constant table from action ids to a label and key combinations, and searches it by
 * combination. The id type is derived from the table, so a new entry widens it without further
 * edits.
 */
import { normalizeCombination } from "./key_combinations.ts";

/** Keys that mean the same in every program, or that the main process takes. Nobody can give them to another action. */
export const fixedShortcuts = {
  Undo: { name: "Undo", keys: ["mod+z"] },
  Redo: { name: "Redo", keys: ["mod+shift+z", "mod+y"] },
  Cut: { name: "Cut", keys: ["mod+x"] },
  Copy: { name: "Copy", keys: ["mod+c"] },
  Paste: { name: "Paste", keys: ["mod+v"] },
  PasteWithoutFormatting: { name: "Paste Without Formatting", keys: ["mod+shift+v"] },
  PasteInSingleZib: { name: "Paste Into One Bullet", keys: ["mod+opt+v"] },
  SelectAll: { name: "Select All", keys: ["mod+a"] },
  ZoomIn: { name: "Larger", keys: ["mod+=", "mod++"] },
  ZoomOut: { name: "Smaller", keys: ["mod+-"] },
  ZoomReset: { name: "Actual Size", keys: ["mod+0"] },
  NewWindow: { name: "New Window", keys: ["mod+shift+n"] },
  Reload: { name: "Reload", keys: ["mod+r"] },
  NextRegion: { name: "Next Part of the Window", keys: ["f6"] },
} as const;
export type FixedShortcutId = keyof typeof fixedShortcuts;

/**
 * Any spelling will do, as the input is normalized first: "Shift+Cmd+Z" becomes "mod+shift+z" and
 * gives Redo. A combination outside the table gives undefined.
 */
export function fixedShortcutWith(combination: string): FixedShortcutId | undefined {
  const wanted = normalizeCombination(combination);
  const ids = Object.keys(fixedShortcuts) as FixedShortcutId[];
  // The table's keys are compared as they stand, so an entry written as "shift+mod+z" would never
  // be found.
  return ids.find((id) => (fixedShortcuts[id].keys as readonly string[]).includes(wanted));
}
