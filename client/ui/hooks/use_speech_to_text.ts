import { useEffect, useRef, useState } from "react";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Env } from "#libs/shared/env.ts";
import { service } from "#libs/shared/service.ts";
import { toast } from "../popups/toast.ts";

export interface SpeechListeners {
  /** `interim` may still change; `final` is new and stays. */
  onResults(interim: string, final: string): void;
  /** As the browser names them, such as "not-allowed". */
  onError?(kind: string): void;
  onSpeechStart?(): void;
  onSpeechEnd?(): void;
  /** Nobody has said anything for a while. */
  onNoSpeech?(): void;
}

/**
 * Hears what somebody says. The browser of the desktop would send the microphone's sound to its maker, so it does not offer any; the
 * program around the page on a phone may.
 */
export const speechRecognition = service<{
  listen?(language: string, listeners: Required<Omit<SpeechListeners, "onNoSpeech">>): { stop(): void };
}>("speechRecognition", { listen: browserRecognition() });

const SILENCE_MS = 10_000;

export function isSpeechToTextAvailable(showsMessage = false): boolean {
  const isAvailable = speechRecognition().listen !== undefined;
  if (!isAvailable && showsMessage) tellOf("unsupported");
  return isAvailable;
}

/** Listens while the flag is set. */
export function useSpeechToText(isListening: boolean, listeners: SpeechListeners): void {
  const latest = useRef(listeners);
  latest.current = listeners;
  useEffect(() => {
    const { listen } = speechRecognition();
    if (!isListening || !isSpeechToTextAvailable(true) || !listen) return;
    let silence: ReturnType<typeof setTimeout> | undefined;
    const recognition = listen(getInterfaceLocale() || "en", {
      onResults: (...results) => latest.current.onResults(...results),
      onError(kind) {
        clearTimeout(silence);
        if (kind === "aborted") return;
        if (kind === "no-speech") return latest.current.onNoSpeech?.();
        tellOf(kind);
        latest.current.onError?.(kind);
      },
      onSpeechStart() {
        clearTimeout(silence);
        latest.current.onSpeechStart?.();
      },
      onSpeechEnd() {
        latest.current.onSpeechEnd?.();
        clearTimeout(silence);
        silence = setTimeout(() => latest.current.onNoSpeech?.(), SILENCE_MS);
      },
    });
    return () => {
      clearTimeout(silence);
      recognition.stop();
    };
  }, [isListening]);
}

/** Writes what is heard behind a text. Its end may change until the speaker has finished the words. */
export function useSpeechToTextAppend(
  isListening: boolean,
  startText: string,
  onChange: (text: string) => void,
): { currentExtraText: string } {
  const heard = useRef({ text: startText, extra: "" });
  const [currentExtraText, setExtraText] = useState("");
  useSpeechToText(isListening, {
    onResults(interim, final) {
      heard.current = appendSpeech(heard.current, interim, final);
      setExtraText(interim);
      onChange(heard.current.text);
    },
  });
  return { currentExtraText };
}

/** `extra`: the end of the text that was not final yet. */
export function appendSpeech({ text, extra }: { text: string; extra: string }, interim: string, final: string) {
  const kept = extra && text.endsWith(extra) ? text.slice(0, -extra.length) : text;
  return { text: kept + final + interim, extra: interim };
}

function tellOf(kind: string): void {
  const messages: Record<string, string> = {
    network: translate("Network error"),
    "not-allowed": translate(
      "Speech recognition does not have permissions to run on your browser or device. Please enable it in your browser or device settings.",
    ),
  };
  const unsupported = translate(
    "Speech recognition may not be supported on your browser or device, please use Google Chrome instead",
  );
  toast.error(messages[kind === "service-not-allowed" ? "not-allowed" : kind] ?? unsupported, { id: "speechToText" });
}

function browserRecognition() {
  const scope = globalThis as any;
  const Recognition = scope.SpeechRecognition ?? scope.webkitSpeechRecognition;
  if (Env.app.isDesktop || !Env.browser.isChrome || !Recognition) return undefined;
  return (language: string, listeners: Required<Omit<SpeechListeners, "onNoSpeech">>) => {
    const recognition = new Recognition();
    Object.assign(recognition, { continuous: true, interimResults: true, lang: language });
    recognition.onresult = ({ resultIndex, results }: any) => {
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
    return { stop: () => recognition.abort() };
  };
}
