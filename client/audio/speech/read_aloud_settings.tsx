/*
 * Builds the settings for reading aloud and for voice input as groups of rows. Most rows are plain
 * data bound to a setting, while the voice and the spoken language have components of their own.
 * Those read the stored value reactively and write the new one back with `set`, so they keep no
 * copy of the choice. The list of voices is the exception: it is asked of the device when the
 * component appears.
 */
import { type ReactElement, useEffect, useState } from "react";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { translate } from "#client/runtime/translate.ts";
import { speechToTextLanguage } from "#client/settings/speech_to_text_language.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { languageOptions } from "#client/ui/controls/language_options.ts";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { labelOfSpeed, playbackSpeedOptions } from "#client/ui/controls/sound_controls.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { isSpeechToTextAvailable } from "#client/ui/hooks/use_speech_to_text.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { voiceFor, voicesOfDevice } from "./device_voice.ts";
import { readAloud } from "./speech_control.tsx";
import { speechSettings } from "./speech_settings.ts";

/**
 * The texts are translated at each call. The choice between server and computer is a row only
 * where a backend address is set; the spread of an empty list leaves no gap otherwise.
 */
export const readAloudSettings = (): SettingsGroup[] => [
  {
    key: "readAloud",
    title: translate("Reading aloud"),
    options: [
      {
        kind: "switch",
        title: translate("Cards can be read aloud"),
        description: translate("All of them. Tag a card or a document with Text to Speech for that one alone."),
        keywords: translate("text to speech voice listen"),
        setting: speechSettings.globalTextToSpeech,
      },
      {
        kind: "switch",
        title: translate("Read them without being asked"),
        setting: speechSettings.autoPlayTextToSpeech,
      },
      ...(backendBaseUrl
        ? [
            choice({
              title: translate("Read by"),
              setting: speechSettings.aiTutorVoice,
              values: [
                { value: "premium" as const, label: translate("The voice of the server") },
                { value: "onDevice" as const, label: translate("This computer") },
              ],
            }),
          ]
        : []),
      {
        kind: "view",
        title: translate("Voice"),
        keywords: translate("speaker language"),
        View: VoiceChoice,
        alsoResets: [UserDataStore.textToSpeechVoice],
      },
      choice({
        title: translate("Speaking speed"),
        setting: speechSettings.textToSpeechRate,
        values: [0.5, ...playbackSpeedOptions].map((value) => ({ value, label: labelOfSpeed(value) })),
      }),
      {
        kind: "buttons",
        title: translate("How it sounds"),
        buttons: [{ settingButtonName: translate("Listen"), action: readSample }],
      },
    ],
  },
  {
    key: "dictation",
    title: translate("Voice input"),
    // Wrapped in a function, so availability is asked when the group is about to be shown and not
    // when the list is built.
    isShown: () => isSpeechToTextAvailable(),
    options: [
      {
        kind: "view",
        title: translate("I speak"),
        description: translate("For voice typing, and for cards that you answer aloud."),
        keywords: translate("speech to text dictation microphone language"),
        View: SpokenLanguageChoice,
        alsoResets: [speechToTextLanguage],
      },
    ],
  },
];

/**
 * The sentence belongs to no note, and it is translated, so the sample is in the language of the
 * menus.
 */
const readSample = (): void =>
  readAloud({
    key: "sample",
    about: "no note",
    label: translate("Listen"),
    texts: [translate("This is how your cards will sound.")],
  });

/**
 * Stands in the list for a stored null, since an option needs a string. No language code may have
 * this value.
 */
const INTERFACE_LANGUAGE = "interface";

/**
 * Translates both ways: a stored null is shown as the language of the menus, and choosing that, or
 * nothing, stores null again. "es" is stored as it is.
 */
function SpokenLanguageChoice({ titleId }: { titleId?: string }): ReactElement {
  const chosen = useReactive(() => speechToTextLanguage.get(), [], "SpokenLanguageChoice");
  return (
    <SearchableSelect
      searchPlaceholder={translate("Search languages")}
      aria-labelledby={titleId}
      options={[
        { value: INTERFACE_LANGUAGE, label: translate("The language of the menus") },
        ...languageOptions(AiLanguages),
      ]}
      value={chosen ?? INTERFACE_LANGUAGE}
      onChange={(iso) => void speechToTextLanguage.set(!iso || iso === INTERFACE_LANGUAGE ? null : iso)}
    />
  );
}

/** The voices of this computer, and the one that the user has chosen elsewhere. */
function VoiceChoice({ titleId }: { titleId?: string }): ReactElement {
  // Undefined while the device is still being asked. An empty list means that it has answered and
  // has none.
  const [voices, setVoices] = useState<readonly SpeechSynthesisVoice[]>();
  // The `void` matters: React takes what an effect returns for its cleanup, and a promise is not
  // one.
  useEffect(() => void voicesOfDevice().then(setVoices), []);
  const chosenUri = useReactive(() => UserDataStore.textToSpeechVoice.get(), [], "VoiceChoice");
  // False while `voices` is undefined, so the message does not flash up during the search. The
  // return has to stay below the hooks, which must run in the same order at every render.
  if (voices?.length === 0) {
    return (
      <span className="text-ui zq-clr-content-tertiary">{translate("No voice is installed on this computer.")}</span>
    );
  }
  // Without a language, as for a text whose language nobody knows. The list shows what `voiceFor`
  // settles on and not the stored URI itself.
  const spoken = voices && voiceFor(voices, undefined, chosenUri);
  // The spoken voice stays in the list even when it is remote or has a plus, or the select would
  // have a value without an option. The comparison is by object, so `voiceFor` has to return a
  // member of the list it was given.
  const options = (voices ?? [])
    // With a plus they are the same voices in disguise, by the thousand.
    .filter((voice) => (voice.localService && !voice.name.includes("+")) || voice === spoken)
    .map(({ lang, name, voiceURI }) => ({ value: voiceURI, label: `${name} (${lang})` }));
  // An empty value is ignored, so clearing the field leaves the stored voice as it was.
  return (
    <SearchableSelect
      searchPlaceholder={translate("Search voices")}
      placeholder={translate("Looking for voices…")}
      aria-labelledby={titleId}
      options={options}
      value={spoken?.voiceURI}
      onChange={(uri) => uri && void UserDataStore.textToSpeechVoice.set(uri)}
    />
  );
}
