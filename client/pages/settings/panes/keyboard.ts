/*
 * Offers the shortcuts pane as a single wide view without a frame, so that the settings search can
 * find it by its title and keywords like an ordinary row.
 */
import { KeyboardShortcutsPane } from "#client/editor/menus/keyboard_shortcuts.tsx";
import { translate } from "#client/runtime/translate.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";

/** The same list that F1 shows. */
export function keyboardSettings(): SettingsGroup[] {
  return [
    {
      key: "shortcuts",
      isFrameless: true,
      options: [
        {
          kind: "view",
          title: translate("Keyboard Shortcuts"),
          keywords: translate("keys hotkeys change"),
          View: KeyboardShortcutsPane,
          isWide: true,
        },
      ],
    },
  ];
}
