/*
 * Gathers one spoken answer into a promise. Each result restarts a single timer; when that runs
 * out, or an error or the abort signal comes, the recognizer is stopped and the promise resolves
 * with the text so far. A recognition error therefore doesn't reject it.
 */
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { getSpeechToTextLanguage } from "#client/settings/speech_to_text_language.ts";
import { tellOfSpeechError } from "#client/ui/hooks/use_speech_to_text.ts";
import { speechRecognition } from "#client/ui/needs.ts";

/** Who has said something and falls silent is done. */
const PAUSE_MS = 1500;
const LONGEST_WAIT_MS = 10_000;

/** What the user says next, until they fall silent or the signal comes. Nothing when nothing was heard. */
export function hearAnswer(
  about: AboutNotes,
  signal: AbortSignal,
  onWords?: (text: string) => void,
): Promise<string | undefined> {
  return new Promise((resolve) => {
    let [heard, unsure] = ["", ""];
    let timer: ReturnType<typeof setTimeout> | undefined;
    const finish = () => {
      clearTimeout(timer);
      recognition?.stop();
      // Finishing twice does no harm, as a promise settles only once.
      resolve((heard + unsure).trim() || undefined);
    };
    const finishAfter = (milliseconds: number) => {
      clearTimeout(timer);
      timer = setTimeout(finish, milliseconds);
    };
    const recognition = speechRecognition().listen?.(getSpeechToTextLanguage(), about, {
      onResults(interim, final) {
        heard += final;
        // Interim words replace the previous ones instead of adding to them: "It holds" followed
        // by the final "It holds the DNA. " leaves the phrase in the text once.
        unsure = interim;
        onWords?.((heard + unsure).trim());
        finishAfter(interim ? LONGEST_WAIT_MS : PAUSE_MS);
      },
      onError(kind) {
        if (kind !== "aborted" && kind !== "no-speech") tellOfSpeechError(kind);
        finish();
      },
      onSpeechStart() {},
      onSpeechEnd() {},
    });
    signal.addEventListener("abort", finish, { once: true });
    finishAfter(LONGEST_WAIT_MS);
  });
}
