/*
 * Shows the state of a spoken conversation and lets the student steer it. The controller holds the
 * current voice, if there is one, and the components read both it and its state reactively. The
 * button starts or ends talking; the bar shows nothing when idle, an error with a retry, or the
 * microphone's level beside a line of text. That line is the student's own words while there are
 * some, and otherwise a description of the state.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { AudioLevelBars } from "#client/ui/controls/audio_levels.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { RecordLectureIcon, StopIcon } from "#client/ui/icons/icons.ts";
import type { AIAgentController } from "../controller/agent_controller.ts";
import type { InputLevelMeter } from "../voice/input_level_meter.ts";
import type { VoiceState } from "../voice/voice_agent_session.ts";

/** Speaking takes the place of typing, which goes on working. */
export function MicrophoneButton({ controller }: { controller: AIAgentController }): ReactElement {
  // While a voice is finishing, the session is still active but the button already looks off, so
  // the next press reads as starting to talk again.
  const isActive = useReactive(
    () => {
      const voice = controller.voice.get();
      return voice?.isActive === true && !voice.state.get().isFinishing;
    },
    [],
    "agentMicrophone",
  );
  return (
    <IconButton
      icon={RecordLectureIcon}
      label={isActive ? translate("Stop talking") : translate("Talk to the tutor")}
      isActive={isActive}
      onClick={() => void controller.toggleVoice()}
    />
  );
}

/** What the tutor hears, while it listens. */
export function VoiceBar({ controller }: { controller: AIAgentController }): ReactElement | null {
  const { voice, shown } = useReactive(
    () => {
      const voice = controller.voice.get();
      // Both come from one run, so the state shown belongs to the voice whose session the buttons
      // below act on.
      return { voice, shown: voice?.state.get() };
    },
    [],
    "agentVoiceBar",
  );
  // No voice yet, or an idle one, takes no room at all.
  if (!voice || !shown || shown.state === "idle") return null;
  const { state, errorText, caption, isFinishing } = shown;
  if (state === "error") {
    return (
      <div role="alert" className="mx-5 mb-2 flex items-center gap-3 text-ui">
        <span className="min-w-0 flex-1 text-(--danger)">{errorText}</span>
        <Button size="small" onClick={() => void controller.toggleVoice()}>
          {translate("Retry")}
        </Button>
      </div>
    );
  }
  // An empty caption falls through to the text of the state. The button to interrupt is there only
  // while the tutor speaks, and cancels that speech without ending the session.
  return (
    <div role="status" className="mx-5 mb-2 flex items-center gap-3 text-ui zq-clr-content-secondary">
      {state === "connecting" ? <Spinner size={16} /> : <TutorMicrophoneWaveform meter={voice.session.inputWaveform} />}
      <span className="min-w-0 flex-1 truncate">{caption || textOfState(state, isFinishing)}</span>
      {state === "speaking" && (
        <IconButton
          size="small"
          icon={StopIcon}
          label={translate("Interrupt")}
          onClick={() => voice.session.cancelSpeech()}
        />
      )}
    </div>
  );
}

/**
 * Finishing matters only while listening. With isFinishing true, "speaking" still gives the text
 * about the tutor speaking, and "listening" gives the one about the microphone being off.
 */
function textOfState(state: VoiceState, isFinishing: boolean): string {
  if (state === "connecting") return translate("Connecting…");
  if (isFinishing && state === "listening") return translate("The microphone is off. One moment…");
  // Whatever is neither connecting nor speaking reads as listening; VoiceBar has already dealt
  // with idle and error.
  return state === "speaking" ? translate("The tutor speaks. Talk to interrupt it.") : translate("Listening…");
}

export function TutorMicrophoneWaveform({ meter }: { meter?: InputLevelMeter }): ReactElement {
  // The meter is a dependency, so a new session's meter replaces the old one in the subscription.
  // Without a meter the list is empty; with one it holds five levels from 0 to 1, where -32.5
  // decibels gives (-32.5 + 50) / 35 = 0.5.
  const levels = useReactive(() => meter?.levels ?? [], [meter], "tutorMicrophoneWaveform");
  return (
    <span data-test="Tutor Microphone Waveform" className="zq-clr-content-accent">
      <AudioLevelBars levels={levels} size={18} flatWhenSilent />
    </span>
  );
}
