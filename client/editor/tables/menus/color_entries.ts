/*
 * Builds the menu entries for choosing a highlight color, None first. Set is called for every
 * entry while the list is built, so it must return the action and change nothing itself.
 */
import { HighlightChoiceOrder, type HighlightColor, HighlightColorNumbers } from "#client/records/highlight_colors.ts";
import { translate } from "#client/runtime/translate.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";

export type ChooseColor = (color: HighlightColor | undefined) => () => void;

export function colorEntries(set: ChooseColor): MenuEntry[] {
  const colors = HighlightChoiceOrder.map((color) => ({
    label: translate(HighlightColorNumbers[color]),
    action: set(color),
  }));
  return [{ label: translate("None"), action: set(undefined) }, "divider", ...colors];
}
