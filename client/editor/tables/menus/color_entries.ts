import { HighlightChoiceOrder, type HighlightColor } from "#client/records/highlight_colors.ts";
import { translate } from "#client/runtime/translate.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";

export type ChooseColor = (color: HighlightColor | undefined) => () => void;

export function colorEntries(set: ChooseColor): MenuEntry[] {
  const names: Record<HighlightColor, string> = {
    1: translate("Red"),
    2: translate("Orange"),
    3: translate("Yellow"),
    4: translate("Green"),
    5: translate("Purple"),
    6: translate("Blue"),
    7: translate("Gray"),
    8: translate("Brown"),
    9: translate("Pink"),
  };
  const colors = HighlightChoiceOrder.map((color) => ({ label: names[color], action: set(color) }));
  return [{ label: translate("None"), action: set(undefined) }, "divider", ...colors];
}
