/*
 * Gives the student two ways to control the tutor's speech: a mute button, and a settings popup
 * with a switch, volume and speed. Values are read from the voice modules inside useReactive and
 * written back through their setters, so no component here keeps a copy of its own. The mute
 * button checks that speech is possible before it turns sound on, while turning it off needs no
 * check. The popup is opened by a plain function, which any caller can use without rendering
 * something first.
 */
import { type ReactElement, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { getAiFeatureNoticeToastOptions } from "#client/ui/controls/ai_feature_notice.tsx";
import { IconButton } from "#client/ui/controls/button.tsx";
import { SettingGroup, SettingRow } from "#client/ui/controls/setting_row.tsx";
import { iconOfVolume, SpeedChip, VolumeSlider } from "#client/ui/controls/sound_controls.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { useSpeechSourceVisibility } from "#client/ui/registries/speech_sources.ts";
import { tutorVoice } from "../needs.ts";
import { isZibbyVoiceOn, setZibbyVoiceOn, tutorVolume, voiceOutputEnabled } from "../voice/tutor_voice.ts";

interface TutorAudioToggleProps {
  /** Ends what is being said. */
  silence(): void;
}

/** Whether the tutor says what it writes. While one of these is on screen, it may speak. */
export function TutorAudioToggle({ silence }: TutorAudioToggleProps): ReactElement {
  // Points at the wrapping span, so that visibility is judged by the element that is really on the
  // page.
  const element = useRef<HTMLSpanElement>(null);
  useSpeechSourceVisibility(element);
  // Either source of speech is enough: the AI feature, or at least one voice of the browser. With
  // the feature off and no voices in the list, isAvailable is false and a press to unmute ends in
  // the notice.
  const { isOn, isAvailable } = useReactive(
    () => ({
      isOn: voiceOutputEnabled.get(),
      isAvailable: enableAIFeatures(AiFeature.TextToSpeech) || speechSynthesis.getVoices().length > 0,
    }),
    [],
    "tutorAudioToggle",
  );
  const disabled = translate("Text to Speech is disabled in Settings.");
  // Three ways through. When on, it silences and stores false. When off with no speech available,
  // it shows the notice and stores nothing. When off and available, it waits for canRead, and
  // stores true only if the answer is yes.
  const toggle = async () => {
    // Storing false comes after this call, so what is being said is ended as well as what would
    // follow.
    if (isOn) silence();
    else if (!isAvailable) {
      toast.info(disabled, getAiFeatureNoticeToastOptions(AiFeature.TextToSpeech, { toastId: "tutor-voice" }));
      return;
    } else if (!(await readingAloud().canRead())) return;
    // isOn is the value of the render that was clicked, also after the wait above, so this line
    // writes the opposite of what the button showed.
    voiceOutputEnabled.set(!isOn);
  };
  // The spoken label names the action even when speech is unavailable; the visible label then
  // gives the reason instead.
  const label = isOn ? translate("Mute tutor") : translate("Unmute tutor");
  return (
    <span ref={element}>
      <IconButton
        icon={iconOfVolume(isOn ? 1 : 0)}
        label={isAvailable ? label : disabled}
        aria-label={label}
        aria-pressed={isOn}
        data-test="Tutor Read Aloud Toggle"
        onClick={trackClick("tutor", "TutorAudioToggle", "Tutor Read Aloud Toggle", () => void toggle())}
      />
    </span>
  );
}

function TutorSpeechRateControl({ className }: { className?: string }): ReactElement {
  // Read reactively, so the chip gets its rate from the voice itself and not from what was last
  // picked here.
  const rate = useReactive(() => tutorVoice().rate(), [], "tutorSpeechRate");
  return (
    <SpeedChip surface="tutor" rate={rate} onChange={(next) => tutorVoice().setRate(next)} className={className} />
  );
}

export function openTutorVoiceSettings(): void {
  setPopupContent(<TutorVoiceSettings />, { title: translate("Zibby's voice") });
}

function TutorVoiceSettings(): ReactElement {
  // Switch and volume are read together in one reactive function. A volume of 0 counts as muted:
  // the button then offers Unmute, though the slider stays usable.
  const { isOn, volume } = useReactive(
    () => ({ isOn: isZibbyVoiceOn(), volume: tutorVoice().volume() }),
    [],
    "tutorVoiceSettings",
  );
  return (
    <SettingGroup>
      <SettingRow
        title={translate("Speak")}
        hint={translate("Answers and lessons are read aloud.")}
        control={(id) => <Switch aria-labelledby={id} checked={isOn} onChange={setZibbyVoiceOn} />}
      />
      <SettingRow
        title={translate("Volume")}
        control={() => (
          <div className="flex items-center gap-1">
            <IconButton
              icon={iconOfVolume(volume)}
              label={volume === 0 ? translate("Unmute") : translate("Mute")}
              onClick={() => tutorVolume.toggleMute()}
            />
            <VolumeSlider
              surface="tutor"
              volume={volume}
              onVolumeChange={(next) => tutorVolume.setVolume(next)}
              className="w-48"
            />
          </div>
        )}
      />
      <SettingRow title={translate("Speaking speed")} control={() => <TutorSpeechRateControl />} />
    </SettingGroup>
  );
}
