/*
 * Describes the AI settings as data: the main switch with the language, the underlining of terms,
 * and a box for each feature. The rows carry the stored settings themselves, so whatever draws
 * them can read and write without knowing about AI. All but the main switch depend on
 * enableAIFeatures through isShown. Two rows are components instead of plain options, and those
 * name the setting behind them in alsoResets, because nothing else in the row tells which one it
 * is.
 */
import type { ReactElement } from "react";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { FOLLOW_INPUT_LANGUAGE, getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { translate } from "#client/runtime/translate.ts";
import { clearServerAiSettingsCache } from "#client/settings/ai_features.ts";
import { NOT_FOR_UNDO, type SettingDefinition } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { languageOptions } from "#client/ui/controls/language_options.ts";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { box, type SettingsGroup, type SwitchOption } from "#client/ui/registries/settings_rows.ts";
import { AiFeatureSwitches } from "./feature_switches.tsx";

/**
 * The texts are translated anew at each call, so they are in the language that translate uses at
 * that moment.
 */
export function aiSettings(): SettingsGroup[] {
  return [
    {
      key: "features",
      options: [
        {
          kind: "switch",
          title: translate("Let AI help with notes"),
          description: translate("Texts that it works on are sent to the server. Private notes never are."),
          keywords: translate("artificial intelligence privacy formulas off"),
          setting: UserDataStore.enableAIFeatures,
          // The server hears of it with the next exchange at the latest.
          onChange: () => clearServerAiSettingsCache().catch(() => {}),
        },
        {
          kind: "view",
          title: translate("Language of AI"),
          description: translate("What it writes into your notes and cards. The interface has a language of its own."),
          keywords: translate("translation english write answer"),
          // A function and not a value, so that the setting is read whenever somebody asks, and
          // not once when the list is built.
          isShown: () => UserDataStore.enableAIFeatures.get(),
          View: AiLanguageChoice,
          alsoResets: [UserDataStore.overrideAiGenerationLanguage],
        },
      ],
    },
    {
      key: "terms",
      title: translate("Terms"),
      // This stands on the group, so it covers both rows of boxes below, which have no condition
      // of their own.
      isShown: () => UserDataStore.enableAIFeatures.get(),
      options: [
        {
          kind: "boxes",
          title: translate("Underline terms"),
          description: translate("What they mean shows when you point at them."),
          keywords: translate("concept squiggle explain"),
          options: [
            box(translate("In notes"), UserDataStore.showConceptUnderlinesInEditor),
            box(translate("On flashcards"), UserDataStore.showConceptUnderlinesInQueue),
            box(translate("In the AI Tutor"), UserDataStore.showConceptUnderlinesInAITutor),
          ],
        },
        {
          kind: "boxes",
          title: translate("Subjects"),
          description: translate("Terms of the others are not underlined."),
          options: [
            list(translate("Biology"), UserDataStore.enableBiologyConceptPopups),
            list(translate("Chemistry"), UserDataStore.enableChemistryConceptPopups),
            list(translate("Computer science"), UserDataStore.enableComputerScienceConceptPopups),
            list(translate("Medicine"), UserDataStore.enableMedicineConceptPopups),
            list(translate("Physics"), UserDataStore.enablePhysicsConceptPopups),
            list(translate("Rarer terms too"), UserDataStore.enableExtraConcepts),
            list(translate("Definitions from AMBOSS"), UserDataStore.enableAMBOSSConceptPopups),
          ],
        },
      ],
    },
    {
      key: "singleFeatures",
      title: translate("Features"),
      options: [
        {
          kind: "view",
          title: translate("Features of AI"),
          keywords: translate("flashcards tutor insights tables off disable"),
          // Here the condition stands on the row. The group around it has none.
          isShown: () => UserDataStore.enableAIFeatures.get(),
          View: AiFeatureSwitches,
          isWide: true,
          alsoResets: [UserDataStore.disabledAiFeatures],
        },
      ],
    },
  ];
}

/**
 * A box whose change also has the names of terms loaded again, because these settings decide which
 * terms count. The boxes for where terms are underlined need no reload and use box directly. The
 * spread has to come first, or an onChange from box would replace this one. Being a const, it does
 * not exist until the module has run to its end, so aiSettings must not be called while the module
 * loads.
 */
const list = (title: string, setting: SettingDefinition<boolean>): SwitchOption => ({
  ...box(title, setting),
  // The index is imported at the first change, so this module does not pull it in merely by being
  // loaded.
  async onChange() {
    const { reloadConceptNames } = await import("#client/ai/concepts/index/concept_index.ts");
    // Offline they come later.
    await reloadConceptNames().catch(() => {});
  },
});

/**
 * Keeps no state of its own: a pick is written to overrideAiGenerationLanguage, and what is shown
 * as chosen comes from the reactive read. Picking the first entry stores FOLLOW_INPUT_LANGUAGE
 * like any other value and does not clear the setting. titleId is the id of the element that names
 * the select for screen readers.
 */
function AiLanguageChoice({ titleId }: { titleId?: string }): ReactElement {
  // Without a language set, the fallback is the value of the first option, so the select has an
  // entry to show.
  const chosen = useReactive(() => getAiGenerationLanguage() ?? FOLLOW_INPUT_LANGUAGE, [], "AiLanguageChoice");
  return (
    <SearchableSelect
      aria-labelledby={titleId}
      className="min-w-32 shrink-0"
      searchPlaceholder={translate("Search for a language...")}
      options={[
        { value: FOLLOW_INPUT_LANGUAGE, label: translate("That of the text") },
        ...languageOptions(AiLanguages),
      ]}
      value={chosen}
      onChange={(language) => void UserDataStore.overrideAiGenerationLanguage.set(language, NOT_FOR_UNDO)}
    />
  );
}
