/*
 * Builds the menu entry for choosing the interface language, with one option for each listed
 * language and a mark on the current one.
 */
import { getInterfaceLanguageCode, translate } from "#client/runtime/translate.ts";
import { TranslateIcon } from "#client/ui/icons/icons.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { changeLanguageAndRestart } from "./interface_language.ts";
import { InterfaceLanguages } from "./interface_languages.ts";

export function languageMenu(): MenuEntry {
  return {
    label: translate("Language"),
    artwork: TranslateIcon,
    options: InterfaceLanguages.map(({ code, name }) => ({
      label: name,
      isSelected: code === getInterfaceLanguageCode(),
      // The call's result is dropped with `void`, so the menu does not wait for the change.
      action: () => void changeLanguageAndRestart(code),
    })),
  };
}
