/*
 * Offers the choices made before a recording: the source of its sound, whether and when it is
 * transcribed, and the language for live words. Each component reads the stored settings
 * reactively and draws them, the first two through the shared Choice with its menu. A click writes
 * to the settings or goes to GlobalAudioRecordingController, and the changed setting redraws the
 * component, so no choice is held in component state. audioSourceOptions is also a plain list of
 * entries, which other menus can take in as a submenu.
 */
import { type ReactElement, useId } from "react";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { noServerText } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { languageOptions } from "#client/ui/controls/language_options.ts";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AlignJustifyIcon,
  ChevronDownIcon,
  ComputerIcon,
  RecordLectureIcon,
  WaveformIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { GlobalAudioRecordingController } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import {
  getLectureTranscriptionMode,
  getRecordingLanguageCode,
  recordingSettings,
  type TranscriptionMode,
} from "../recording/recording_settings.ts";
import { microphoneOptions, selectedMicrophoneLabel } from "./microphones.ts";

/*
 * What one chooses before a recording: where its sound comes from, and when its words are written down. Each is a quiet row or a
 * field with a menu.
 */

type Look = "row" | "field";

/**
 * The type asks for an icon for every mode. The list in TranscriptionChoice is written out by
 * hand, so a new mode has to be added there as well.
 */
const iconsByMode: Record<TranscriptionMode, Icon> = {
  post: AlignJustifyIcon,
  live: WaveformIcon,
  none: RecordLectureIcon,
};

/**
 * The texts are looked up at each call, not once when the module loads, so they follow the
 * language that translate uses at that moment.
 */
const transcriptionModeLabel = (mode: TranscriptionMode): string =>
  ({
    post: translate("After Recording"),
    live: translate("Live Transcription"),
    none: translate("No Transcription"),
  })[mode];

async function setLectureTranscriptionMode(mode: TranscriptionMode): Promise<void> {
  await recordingSettings.lectureTranscriptionMode.set(mode);
  // Multilingual streaming goes with live words only, so "post" and "none" turn it off. Going back
  // to "live" does not turn it on again.
  if (mode !== "live") await UserDataStore.useMultilingualStreamingTranscription.set(false);
}

export function TranscriptionChoice({ look = "row" }: { look?: Look }): ReactElement {
  const mode = useReactive(getLectureTranscriptionMode, [], "TranscriptionChoice");
  // The recommendation is said only in the open menu. The closed control takes its text from
  // transcriptionModeLabel or the shorter wording below.
  const options = (["post", "live", "none"] as const).map((each) => ({
    label: each === "post" ? translate("After Recording (recommended)") : transcriptionModeLabel(each),
    artwork: iconsByMode[each],
    isSelected: each === mode,
    // What was chosen with a server stays stored for the next time.
    ...(!backendBaseUrl && {
      disabled: each !== "none",
      description: each !== "none" && noServerText(),
    }),
    // Without a server even the entry that stays enabled, "none", writes nothing when it is
    // clicked.
    action: () => void (backendBaseUrl && setLectureTranscriptionMode(each)),
  }));
  // A row shows no caption, so for "post" its label has to say by itself that it is about
  // transcription. A field has the caption above it, and "After Recording" is enough there.
  return (
    <Choice
      {...{ look, options }}
      caption={translate("Transcription")}
      icon={iconsByMode[mode]}
      label={look === "row" && mode === "post" ? translate("Transcribe When Done") : transcriptionModeLabel(mode)}
    />
  );
}

/** Live words need to know what they listen to. Afterwards a server finds out by itself. */
export function LanguageChoice(): ReactElement | null {
  // Both values come from one reactive read, so the warning below follows a change of the mode as
  // well as one of the language.
  const { isLive, language } = useReactive(
    () => ({ isLive: getLectureTranscriptionMode() === "live", language: getRecordingLanguageCode() }),
    [],
    "LanguageChoice",
  );
  // Has to stand before the early return, as a hook may not be skipped at some renders. The id
  // ties the visible caption to the select for screen readers.
  const captionId = useId();
  // Hiding the field leaves the stored language alone, so it is there again when live
  // transcription is chosen the next time.
  if (!isLive) return null;
  return (
    <div>
      <div id={captionId} className="mb-1.5 text-sm zq-clr-content-secondary">
        {translate("Language")}
      </div>
      <SearchableSelect
        aria-labelledby={captionId}
        className="w-full"
        placeholder={translate("Select language")}
        searchPlaceholder={translate("Search languages")}
        options={languageOptions(AiLanguages)}
        value={language}
        onChange={(code) => void recordingSettings.recordingLanguageCode.set(code ?? null)}
      />
      {!language && (
        <p role="alert" className="mt-1 text-sm zq-clr-content-danger">
          {translate("Select a language for live transcription, or switch to post-recording transcription.")}
        </p>
      )}
    </div>
  );
}

/** Sound of another program needs a browser that can share it. */
const canHearComputer = (): boolean => !!navigator.mediaDevices?.getDisplayMedia;

/** Reactive. */
export function audioSourceOptions(): MenuEntry[] {
  // The settings and the device list are read inside this function, so whoever calls it in a
  // reactive computation gets new entries when a device or the choice changes.
  const { selectedAudioInputDeviceId, selectedRecordingAudioSource } = recordingSettings;
  const devices = LectureRecordingSession.audioInputDevices.get();
  const selectedId = selectedAudioInputDeviceId.get();
  const isMicrophone = selectedRecordingAudioSource.get() !== "browser_tab";
  const microphones = microphoneOptions(devices, selectedId);
  // With no known devices the menu still needs a microphone to pick. The list is empty then, so
  // the label falls through to "Built-in Microphone", and the null id stands for the input of the
  // system.
  if (microphones.length === 0) {
    microphones.push({ deviceId: null, label: selectedMicrophoneLabel(devices, selectedId), selected: true });
  }
  // A microphone is ticked only while microphones are the source. With "h" stored and
  // "browser_tab" as the source, the headset is not ticked and the computer entry is.
  const entries: MenuEntry[] = microphones.map(({ deviceId, label, description, selected }) => ({
    label,
    description,
    artwork: RecordLectureIcon,
    isSelected: isMicrophone && selected,
    action: () => void GlobalAudioRecordingController.selectAudioInputDevice(deviceId),
  }));
  // Where the browser cannot share sound, the list ends with the microphones and has no divider.
  if (!canHearComputer()) return entries;
  const computer = {
    label: translate("Audio From Your Computer"),
    artwork: ComputerIcon,
    isSelected: !isMicrophone,
    action: () => void GlobalAudioRecordingController.selectRecordingAudioSource("browser_tab"),
  };
  return [...entries, "divider", computer];
}

export function RecordingAudioSourcePicker({ look = "row" }: { look?: Look }): ReactElement {
  // Label and ticks can differ on purpose: if the chosen microphone is unplugged, no entry is
  // ticked, but the label names the default input, or the first one if there is no default.
  const { options, isMicrophone, microphone } = useReactive(
    () => ({
      options: audioSourceOptions(),
      isMicrophone: recordingSettings.selectedRecordingAudioSource.get() !== "browser_tab",
      microphone: selectedMicrophoneLabel(
        LectureRecordingSession.audioInputDevices.get(),
        recordingSettings.selectedAudioInputDeviceId.get(),
      ),
    }),
    [],
    "RecordingAudioSourcePicker",
  );
  return (
    <Choice
      {...{ look, options }}
      caption={translate("Audio source")}
      icon={isMicrophone ? RecordLectureIcon : ComputerIcon}
      label={isMicrophone ? microphone : translate("Audio From Your Computer")}
      hint={
        isMicrophone ? undefined : translate("Choose a tab or screen and enable audio sharing when recording starts.")
      }
      // Others may have been plugged in.
      onOpen={() => void GlobalAudioRecordingController.refreshAudioInputDevices()}
    />
  );
}

/**
 * The caption is visible only in a field, yet both looks put it into the accessible name, as in
 * "Audio source: Headset". The hint is drawn under either look.
 */
interface ChoiceProps {
  look: Look;
  caption: string;
  icon: Icon;
  label: string;
  hint?: string;
  options: readonly MenuEntry[];
  onOpen?(): void;
}

/**
 * Only the control that opens the menu differs between the looks. Menu takes it as its child and
 * gets the same options, width rule and onOpen in both cases.
 */
function Choice({ look, caption, icon: ChoiceIcon, label, hint, options, onOpen }: ChoiceProps): ReactElement {
  return (
    <div className="text-ui">
      {look === "field" && <div className="mb-1.5 text-sm zq-clr-content-secondary">{caption}</div>}
      <Menu options={options} onOpen={onOpen} matchesAnchorWidth placement="bottom-start">
        {look === "field" ? (
          <Button className="w-full justify-start!" aria-label={`${caption}: ${label}`} startEnhancer={ChoiceIcon}>
            <span className="min-w-0 flex-1 truncate text-start font-normal">{label}</span>
            <ChevronDownIcon size={14} />
          </Button>
        ) : (
          <button
            type="button"
            aria-label={`${caption}: ${label}`}
            className="group flex h-9 w-full items-center gap-2.5 rounded-sm px-2 text-start zq-clr-content-secondary hover:zq-clr-background-tertiary"
          >
            <ChoiceIcon size={16} />
            <span className="min-w-0 flex-1 truncate">{label}</span>
            <span className="text-sm zq-clr-content-tertiary group-hover:zq-clr-content-primary">
              {translate("Change")}
            </span>
          </button>
        )}
      </Menu>
      {hint && <p className="mt-1 px-2 text-sm zq-clr-content-tertiary">{hint}</p>}
    </div>
  );
}
