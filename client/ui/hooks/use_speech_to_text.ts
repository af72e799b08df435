/*
 * Turns speech into text through a recognizer that is provided from outside or, failing that, the
 * browser's own. `useSpeechToText` starts it when the flag is set and stops it in the effect's
 * clean-up, and it passes events on to the listeners of the latest render. `useSpeechToTextAppend`
 * builds on it and keeps the text and its unfinished end in a ref, which `appendSpeech` carries
 * from one result to the next. Errors are shown as toasts, except for an abort and for silence.
 */
import { useEffect, useRef, useState } from "react";
import { type AboutNotes, isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { translate } from "#client/runtime/translate.ts";
import { getSpeechToTextLanguage } from "#client/settings/speech_to_text_language.ts";
import { Env } from "#libs/shared/env.ts";
import { type SpeechListeners, type SpeechRecognizer, speechRecognition } from "../needs.ts";
import { toast } from "../popups/toast.ts";

/** The program around the page may bring one, or a server. */
const findRecognizer = (): SpeechRecognizer | undefined => speechRecognition().listen ?? browserRecognizer;

/**
 * How long nobody may speak after the last words before `onNoSpeech` is called.
 */
const SILENCE_MS = 10_000;

export function isSpeechToTextAvailable(showsMessage = false): boolean {
  const isAvailable = findRecognizer() !== undefined;
  if (!isAvailable && showsMessage) tellOfSpeechError("unsupported");
  return isAvailable;
}

/** Listens while the flag is set. `about`: the notes into which the words go, or what they are about. */
export function useSpeechToText(isListening: boolean, about: AboutNotes, listeners: SpeechListeners): void {
  const latest = useRef(listeners);
  latest.current = listeners;
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever speaks for other notes begins anew
  useEffect(() => {
    const listen = findRecognizer();
    // The flag is tested first, so the message about missing support appears only when somebody
    // wants to speak.
    if (!isListening || !isSpeechToTextAvailable(true) || !listen) return;
    // This stands before `listen`, so no recognizer is started for private notes.
    if (isAnyPrivate(about)) {
      tellOfSpeechError("private");
      latest.current.onError?.("private");
      return;
    }
    let silence: ReturnType<typeof setTimeout> | undefined;
    const recognition = listen(getSpeechToTextLanguage(), about, {
      onResults: (...results) => latest.current.onResults(...results),
      onError(kind) {
        clearTimeout(silence);
        // Stopping the browser's recognizer aborts it, which it reports as an error. That is no
        // failure to tell anybody of.
        if (kind === "aborted") return;
        if (kind === "no-speech") return latest.current.onNoSpeech?.();
        tellOfSpeechError(kind);
        latest.current.onError?.(kind);
      },
      onSpeechStart() {
        clearTimeout(silence);
        latest.current.onSpeechStart?.();
      },
      onSpeechEnd() {
        latest.current.onSpeechEnd?.();
        // Two ends in a row must leave one timer, or `onNoSpeech` would be called twice.
        clearTimeout(silence);
        silence = setTimeout(() => latest.current.onNoSpeech?.(), SILENCE_MS);
      },
    });
    return () => {
      // Without this, a timer still running would report silence after listening has ended.
      clearTimeout(silence);
      recognition.stop();
    };
  }, [isListening]);
}

/** Writes what is heard behind a text, which may also be typed in. Its end may change until the speaker has finished the words. */
export function useSpeechToTextAppend(
  isListening: boolean,
  about: AboutNotes,
  text: string,
  onChange: (text: string) => void,
  { onError }: Pick<SpeechListeners, "onError"> = {},
): { currentExtraText: string } {
  const heard = useRef({ text, extra: "" });
  // Takes in what was typed since, so the caller has to hand back as `text` what `onChange` gave
  // it. `extra` stays, as it marks the end that the next result replaces.
  heard.current.text = text;
  const [currentExtraText, setExtraText] = useState("");
  useSpeechToText(isListening, about, {
    onResults(interim, final) {
      // Stored at once, because another result may come before the next render.
      heard.current = appendSpeech(heard.current, interim, final);
      setExtraText(interim);
      onChange(heard.current.text);
    },
    onError,
  });
  return { currentExtraText };
}

/** `extra`: the end of the text that was not final yet. */
export function appendSpeech({ text, extra }: { text: string; extra: string }, interim: string, final: string) {
  // With "Note: hel" and "hel" this keeps "Note: ". If something was typed behind the unfinished
  // words, the text no longer ends with them and is kept whole. An empty `extra` must be left out:
  // `slice(0, -0)` would return an empty text.
  const kept = extra && text.endsWith(extra) ? text.slice(0, -extra.length) : text;
  return { text: kept + final + interim, extra: interim };
}

/** `kind` as browsers name it. */
export function tellOfSpeechError(kind: string): void {
  const messages: Record<string, string> = {
    network: translate("Network error"),
    private: translate("What you say would go to a server to be written down. That isn’t done for private notes."),
    NotFoundError: translate("No microphone was found. Please connect one and try again."),
    "not-allowed": translate(
      "Speech recognition does not have permissions to run on your browser or device. Please enable it in your browser or device settings.",
    ),
  };
  // Also for each kind that has no message of its own, such as "unsupported".
  const unsupported = translate(
    "Speech recognition may not be supported on your browser or device, please use Google Chrome instead",
  );
  toast.error(messages[kind === "service-not-allowed" ? "not-allowed" : kind] ?? unsupported, { id: "speechToText" });
}

/** That of a computer would send the microphone's sound to the browser's maker. */
const browserRecognizer = browserRecognition();

function browserRecognition(): SpeechRecognizer | undefined {
  const scope = globalThis as any;
  const Recognition = scope.SpeechRecognition ?? scope.webkitSpeechRecognition;
  // Without a provided recognizer, undefined here makes `isSpeechToTextAvailable` answer false.
  if (Env.app.isDesktop || !Env.browser.isChrome || !Recognition) return undefined;
  return (language, _about, listeners) => {
    const recognition = new Recognition();
    Object.assign(recognition, { continuous: true, interimResults: true, lang: language });
    recognition.onresult = ({ resultIndex, results }: any) => {
      // `results` holds everything since the start, and what stands before `resultIndex` has not
      // changed. Passing it on again would write final words twice. With a final "hello " and an
      // unfinished "wor" the listener gets "wor" and "hello ".
      const changed = [...results].slice(resultIndex);
      const textOf = (isFinal: boolean) =>
        changed
          .filter((each) => each.isFinal === isFinal)
          .map(([{ transcript }]) => transcript)
          .join("");
      listeners.onResults(textOf(false), textOf(true));
    };
    recognition.onerror = ({ error }: any) => listeners.onError(error);
    recognition.onspeechstart = listeners.onSpeechStart;
    recognition.onspeechend = listeners.onSpeechEnd;
    recognition.start();
    // `abort` drops what is still being recognized, whereas the browser's `stop` could yet deliver
    // a result.
    return { stop: () => recognition.abort() };
  };
}
