/*
 * Adds a group with one button that sets the flashcard settings back to their defaults. After the
 * user agrees, it gathers the groups of all sources for the pane "Queue", hands them to
 * `resetOptions` and then resets one setting that no row covers.
 */
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { type SettingsGroup, settingsSources } from "#client/ui/registries/settings_rows.ts";
import { resetOptions } from "../option_values.ts";

export function flashcardReset(): SettingsGroup[] {
  return [
    {
      key: "reset",
      isShown: () => editingSettings.enableFlashcardFeatures.get(),
      options: [
        {
          kind: "buttons",
          title: translate("All flashcard settings"),
          description: translate("As they were when you began. Your cards stay as they are."),
          keywords: translate("reset defaults"),
          buttons: [{ settingButtonName: translate("Reset…"), action: resetFlashcardSettings }],
        },
      ],
    },
  ];
}

/** Also what other features have brought to the pane. */
async function resetFlashcardSettings(): Promise<void> {
  const isSure = await confirmUser(
    translate("Are you sure you want to reset all flashcard settings to their default values?"),
    { acceptButtonLabel: translate("Reset") },
  );
  if (!isSure) return;
  // The groups are loaded afresh from the registry, so the reset reaches what is registered at
  // that moment. Rows of buttons, like the one here, add nothing to it.
  const sources = settingsSources().filter(({ pane }) => pane === "Queue");
  // All sources load before the first write, so if one of them fails, no setting has been changed
  // yet.
  const groups = (await Promise.all(sources.map((source) => source.load()))).flat();
  await resetOptions(groups);
  // These have no row.
  const { staleCardsPerDay } = coreUserSettings;
  await staleCardsPerDay.set(staleCardsPerDay.defaultValue, NOT_FOR_UNDO);
}
