/*
 * Builds the settings for how practice looks: the choice between compact and beautiful, and rows
 * that matter in only one of the two. Each isShown asks for the display mode when it is called, so
 * the rows on offer follow the choice made in the first one. Values live in the queue settings, a
 * local store and the display mode functions; nothing is kept here.
 */
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { Env } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { getBeautifulQueueContent, getQueueDisplayMode, setQueueDisplayMode } from "./display_mode.ts";
import { BackgroundSetting } from "./practice/background/background_setting.tsx";
import { beautifulQueueBackground } from "./practice/background/page_background.ts";
import { type RecallPlaceholderVariant, recallPlaceholderVariants } from "./practice/faces/blank_content.ts";
import { queueSettings } from "./queue_settings.ts";

const { beautifulRecallPlaceholderVariant } = LocalReactiveDataStore.queue;
/**
 * Typed as a Record, so a new variant doesn't compile until it has a name. The names are plain
 * strings because this runs at load; they are translated where the rows are built.
 */
const variantNames: Record<RecallPlaceholderVariant, string> = {
  current: "Current (cyan chip)",
  neutral: "Neutral (gray chip)",
  outlined: 'Outlined "?"',
  blankSlot: "Blank slot (no text)",
  questionMark: "Question mark",
  shortLabel: 'Short label ("Recall")',
};

/**
 * The texts are translated during the call, so a list that a caller keeps also keeps the language
 * of that moment.
 */
export function practiceLookSettings(): SettingsGroup[] {
  const { beautifulQueueContent } = queueSettings;
  return [
    {
      key: "practice",
      title: translate("Practice"),
      options: [
        choice({
          title: translate("How practice looks"),
          description: translate("Beautiful shows one card on a page of its own, with large buttons."),
          keywords: translate("queue variant compact beautiful design"),
          valueReactive: getQueueDisplayMode,
          onChange: setQueueDisplayMode,
          values: [
            { value: "compact", label: translate("Compact") },
            { value: "beautiful", label: translate("Beautiful") },
          ],
        }),
        {
          ...choice({
            title: translate("Pictures of animals"),
            description: translate("Another one each day, where practice pauses or ends."),
            keywords: translate("queue gif dog cat"),
            setting: queueSettings.GIFsInQueue,
            values: [
              { value: "none", label: translate("None") },
              { value: "dogs", label: translate("Dogs") },
              { value: "cats", label: translate("Cats") },
            ],
          }),
          // Needs an address to load pictures from as well as compact practice. Switching to
          // beautiful only hides the row, the chosen animal stays stored.
          isShown: () => !!launchFacts.animalPicturesBaseUrl && getQueueDisplayMode() === "compact",
        },
        {
          kind: "view",
          title: translate("Background of practice"),
          keywords: translate("color colour theme page"),
          // The counterpart of the row above: this one shows in beautiful practice only. The view
          // deals with its value itself, so the row has no setting, and alsoResets names the store
          // that belongs to it.
          isShown: () => getQueueDisplayMode() === "beautiful",
          View: BackgroundSetting,
          alsoResets: [beautifulQueueBackground],
        },
        {
          kind: "switch",
          title: translate("Large text on cards"),
          description: translate("Off: cards look as they do in your notes."),
          keywords: translate("queue content beautiful font"),
          isShown: () => getQueueDisplayMode() === "beautiful",
          valueReactive: getBeautifulQueueContent,
          // The switch shows what getBeautifulQueueContent returns but writes the setting itself,
          // with the NOT_FOR_UNDO option. Reading and writing take different paths here, so a
          // change to the setting has to keep both in step.
          onChange: (isOn) => beautifulQueueContent.set(isOn, NOT_FOR_UNDO),
          alsoResets: [beautifulQueueContent],
        },
        choice({
          title: translate("Symbol for what to recall"),
          // Both must hold: a beta deployment and beautiful practice.
          isShown: () => Env.productionDeploy.isBeta && getQueueDisplayMode() === "beautiful",
          // The cast checks nothing at run time. If a variant is renamed, a choice stored under
          // its old name matches none of the values below.
          valueReactive: () => beautifulRecallPlaceholderVariant.get() as RecallPlaceholderVariant,
          onChange: (variant) => beautifulRecallPlaceholderVariant.set(variant),
          values: recallPlaceholderVariants.map((value) => ({ value, label: translate(variantNames[value]) })),
        }),
      ],
    },
  ];
}
