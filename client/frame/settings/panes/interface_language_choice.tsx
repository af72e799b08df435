/*
 * Offers the interface languages in a searchable list and restarts the application in the chosen
 * one.
 */
import { type ReactElement, useState } from "react";
import { getInterfaceLanguageCode, translate } from "#client/runtime/translate.ts";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { changeLanguageAndRestart } from "../../language/interface_language.ts";
import { InterfaceLanguages } from "../../language/interface_languages.ts";

const options = InterfaceLanguages.map(({ code, name }) => ({ value: code, label: name }));

export function InterfaceLanguageChoice({ titleId }: { titleId?: string }): ReactElement {
  // The interface speaks the old one until it has restarted.
  const [chosen, setChosen] = useState(getInterfaceLanguageCode);
  // Picking the current language again does nothing, which spares a restart. Otherwise the new
  // choice is shown at once, before the change and restart, which run on without being awaited.
  const choose = (code: string) => {
    if (code === chosen) return;
    setChosen(code);
    void changeLanguageAndRestart(code);
  };
  return (
    <SearchableSelect
      aria-labelledby={titleId}
      className="min-w-32 shrink-0"
      searchPlaceholder={translate("Search for a language...")}
      options={options}
      value={chosen}
      onChange={choose}
    />
  );
}
