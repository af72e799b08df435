import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { speechSettings } from "./speech_settings.ts";

/** On Linux the service that speaks starts with the first question, and has thousands of voices to tell of. */
const VOICES_COME_WITHIN_MS = 15_000;
/** These end every utterance at once: nothing can be read on this computer now. */
const NO_VOICE_ERRORS = ["synthesis-failed", "synthesis-unavailable", "voice-unavailable", "language-unavailable"];
/** A speech service that hangs tells nothing at all. */
const STARTS_WITHIN_MS = 10_000;
/** Somebody wanted it so. */
const NO_FAILURES = ["canceled", "interrupted"];

export type SpeechEnd = "ended" | "failed" | "no-voice";

export interface DeviceSpeechOptions {
  rate?: number;
  /** From 0 to 1. */
  volume?: number;
  /** Such as "es". */
  languageIso?: string;
  /** Some voices of the browser send the text to its maker. */
  isPrivate?: boolean;
  /** The tutor speaks, and not what somebody has read aloud. */
  isTutor?: boolean;
  onStart?(): void;
  /** Places in the text as it was given. */
  onWord?(start: number, end: number): void;
  /** Once, and never after a stop. */
  onEnd?(how: SpeechEnd): void;
}

export interface DeviceSpeech {
  /** While it speaks. A voice of the device cannot. */
  change?(sound: { rate: number; volume: number }): void;
  pause(): void;
  resume(): void;
  stop(): void;
}

let latest: object | undefined;

/** Says the text with a voice of this computer. What it said before ends without a word to its caller. */
export function speakOnDevice(text: string, options: DeviceSpeechOptions = {}): DeviceSpeech {
  const speech = {};
  latest = speech;
  const isLatest = () => latest === speech;
  const finish = (how: SpeechEnd) => {
    if (!isLatest()) return;
    latest = undefined;
    options.onEnd?.(how);
  };
  globalThis.speechSynthesis?.cancel();
  void voicesOfDevice().then((all) => {
    if (!isLatest()) return;
    const voices = options.isPrivate ? all.filter((voice) => voice.localService) : all;
    if (voices.length === 0) return finish("no-voice");
    let hasStarted = false;
    const onStart = () => {
      hasStarted = true;
      options.onStart?.();
    };
    const waitForStart = () =>
      setTimeout(() => {
        if (hasStarted || !isLatest()) return;
        if (speechSynthesis.paused) waitForStart();
        else {
          speechSynthesis.cancel();
          finish("no-voice");
        }
      }, STARTS_WITHIN_MS);
    waitForStart();
    speechSynthesis.speak(makeUtterance(text, voices, { ...options, onStart }, finish));
  });
  return {
    pause: () => isLatest() && speechSynthesis.pause(),
    resume: () => isLatest() && speechSynthesis.resume(),
    stop() {
      if (!isLatest()) return;
      latest = undefined;
      globalThis.speechSynthesis?.cancel();
      // A paused voice would keep the next one waiting.
      globalThis.speechSynthesis?.resume();
    },
  };
}

function makeUtterance(
  text: string,
  voices: readonly SpeechSynthesisVoice[],
  {
    rate = speechSettings.textToSpeechRate.getNonReactive(),
    volume,
    languageIso,
    isTutor,
    onStart,
    onWord,
  }: DeviceSpeechOptions,
  finish: (how: SpeechEnd) => void,
): SpeechSynthesisUtterance {
  const utterance = new SpeechSynthesisUtterance(text);
  const voice = voiceFor(voices, languageIso, undefined, isTutor);
  if (voice) utterance.voice = voice;
  const language = languageIso ?? voice?.lang;
  if (language) utterance.lang = language;
  if (rate) utterance.rate = rate;
  if (volume !== undefined) utterance.volume = volume;
  utterance.onstart = () => onStart?.();
  utterance.onend = () => finish("ended");
  utterance.onboundary = ({ charIndex, charLength, name }) => {
    if (name === "word") onWord?.(charIndex, endOfWord(text, charIndex, charLength));
  };
  utterance.onerror = ({ error, charIndex, elapsedTime }) => {
    if (NO_FAILURES.includes(error)) return;
    addPersistedLog("text_to_speech", "web_speech_error", {
      ...{ error, charIndex, elapsedTime, rate: utterance.rate },
      ...{ textLength: text.length, voicePresent: utterance.voice !== null },
    });
    finish(NO_VOICE_ERRORS.includes(error) ? "no-voice" : "failed");
  };
  return utterance;
}

/** Some voices tell only where a word begins. */
export function endOfWord(text: string, start: number, length = 0): number {
  if (length > 0) return start + length;
  const gap = text.slice(start).search(/\s/);
  return gap < 0 ? text.length : start + gap;
}

let hasWaited = false;

/** The list is empty at first. It stays so where no voice is installed: nobody waits for it a second time. */
export async function voicesOfDevice(): Promise<readonly SpeechSynthesisVoice[]> {
  const { speechSynthesis } = globalThis;
  if (!speechSynthesis) return [];
  const voices = speechSynthesis.getVoices();
  if (voices.length > 0 || hasWaited) return voices;
  return new Promise((resolve) => {
    const answer = () => {
      hasWaited = true;
      clearTimeout(timer);
      speechSynthesis.removeEventListener("voiceschanged", answer);
      resolve(speechSynthesis.getVoices());
    };
    const timer = setTimeout(answer, VOICES_COME_WITHIN_MS);
    speechSynthesis.addEventListener("voiceschanged", answer);
  });
}

/**
 * The chosen voice, unless it speaks another language than the text. Voices that are not on the device send the text to the maker
 * of the browser: only who has chosen one gets it.
 */
export function voiceFor(
  voices: readonly SpeechSynthesisVoice[],
  languageIso?: string,
  chosenUri = UserDataStore.textToSpeechVoice.getNonReactive(),
  isTutor = false,
): SpeechSynthesisVoice | undefined {
  const speaks = (voice: SpeechSynthesisVoice, language: string) =>
    voice.lang.toLowerCase().split(/[-_]/)[0] === language.toLowerCase().split(/[-_]/)[0];
  const isDefaultChoice = chosenUri === UserDataStore.textToSpeechVoice.defaultValue;
  const chosen = voices.find((voice) => voice.voiceURI === chosenUri && (voice.localService || !isDefaultChoice));
  if (chosen && (!languageIso || speaks(chosen, languageIso))) return chosen;
  const local = voices.filter((voice) => voice.localService);
  const wanted = languageIso ?? globalThis.navigator?.language ?? "en";
  return (
    (isTutor && speaksEnglish(wanted) ? local.find(isPreferred) : undefined) ??
    local.find((voice) => speaks(voice, wanted) && voice.default) ??
    local.find((voice) => speaks(voice, wanted)) ??
    (languageIso ? undefined : local[0])
  );
}

const speaksEnglish = (language: string) => /^en\b/i.test(language);

/** Those of the tutor, by the names that systems give them. */
const isPreferred = ({ lang, name, voiceURI }: SpeechSynthesisVoice): boolean =>
  /^en[-_]gb/i.test(lang) &&
  [name, voiceURI].some((text) =>
    /^(?:Daniel|Arthur|Oliver|Google UK English Male|Microsoft (?:George|Ryan))\b|-x-(?:gbd|rjs)-/i.test(text),
  );

export function tellOfMissingVoice(): void {
  toast.error(translate("No voice is installed on this computer, so nothing can be read aloud."), {
    id: "no-device-voice",
  });
}
