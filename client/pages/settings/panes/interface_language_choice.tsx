/*
 * Shows a searchable list of the interface languages and starts the change when one is picked. The
 * picked code is held in local state, because the running interface keeps its old language until
 * the restart. If the change does not go ahead, the list returns to the earlier code.
 */
import { type ReactElement, useState } from "react";
import { getInterfaceLanguageCode, translate } from "#client/runtime/translate.ts";
import { languageOptions } from "#client/ui/controls/language_options.ts";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { contactSupport, isSupportOffered } from "#client/ui/popups/contact_support.tsx";
import { askAboutAiLanguage } from "#client/window/language/ai_language_question.ts";
import { changeLanguageAndRestart } from "#client/window/language/interface_language.ts";
import { InterfaceLanguages } from "#client/window/language/interface_languages.ts";

export function InterfaceLanguageChoice({ titleId }: { titleId?: string }): ReactElement {
  // The interface speaks the old one until it has restarted.
  const [chosen, setChosen] = useState(getInterfaceLanguageCode);
  // With "en" chosen and "de" picked, the list shows "de" at once. If the change then answers
  // false, "en" comes back, since this closure still holds the value from before the pick.
  const choose = async (code: string) => {
    if (code === chosen) return;
    setChosen(code);
    const isChanging = await changeLanguageAndRestart(code, () => askAboutAiLanguage(code));
    if (!isChanging) setChosen(chosen);
  };
  return (
    <SearchableSelect
      aria-labelledby={titleId}
      className="min-w-32 shrink-0"
      searchPlaceholder={translate("Search for a language...")}
      lastResort={
        isSupportOffered() ? { label: translate("Missing your language?"), action: contactSupport } : undefined
      }
      options={languageOptions(
        InterfaceLanguages.map(({ code, name, platformCode = code }) => ({ iso: platformCode, name, value: code })),
      )}
      value={chosen}
      onChange={choose}
    />
  );
}
