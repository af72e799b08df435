import type { SpeechRecognizer } from "#client/ui/needs.ts";
import { reportAudioError } from "../audio_log.ts";
import { recordingSettings } from "../recording/recording_settings.ts";
import { openAudioInput, stopInput } from "../recording/web_audio_capture.ts";
import { openListeningLine } from "./listening_line.ts";

/** Has the server write down what is said into the microphone, in place of the browser. */
export const dictate: SpeechRecognizer = (language, about, listeners) => {
  const end = new AbortController();
  const listen = async () => {
    const stream = await openAudioInput("microphone", recordingSettings.selectedAudioInputDeviceId.getNonReactive());
    let isSpeaking = false;
    try {
      await openListeningLine(stream, about, language.split("-")[0]!, end.signal, {
        onTurn({ end_of_turn: isFinal, transcript }) {
          // What comes after the stop was said before it.
          if (!isSpeaking) listeners.onSpeechStart();
          isSpeaking = !isFinal;
          if (isFinal) listeners.onResults("", `${transcript} `);
          else listeners.onResults(transcript, "");
          if (isFinal) listeners.onSpeechEnd();
        },
      });
    } finally {
      stopInput(stream);
    }
    if (!end.signal.aborted) listeners.onError("network");
  };
  listen().catch((error) => {
    if (end.signal.aborted) return;
    // The browser has something against the microphone.
    const kind = error instanceof DOMException ? error.name : "network";
    const isRefused = kind === "NotAllowedError";
    if (!isRefused) reportAudioError("dictation", error, {}, false);
    listeners.onError(isRefused ? "not-allowed" : kind);
  });
  return { stop: () => end.abort() };
};
