/*
 * Speaks a text with a voice made by the server and plays it while the rest is still being made.
 * Samples go from `madeVoices` into a `GrowingSound`, which hands them out as pieces, and each
 * piece that ends starts the next. If the stream fails before any sound, a whole recording is
 * fetched instead. One abort signal marks the end of a speech, and whatever comes in later checks
 * it and does nothing.
 */
import { getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import type { DeviceSpeech, DeviceSpeechOptions } from "./device_voice.ts";
import { GrowingSound } from "./growing_sound.ts";
import { MadeVoices, SPEECH_MODEL, wordFinder } from "./made_voice.ts";
import { speechSettings } from "./speech_settings.ts";

/**
 * Shared by `prepareServerVoice` and `speakFromServer`, so what was prepared is found again. Text
 * and language must be exactly the same for that.
 */
const madeVoices = new MadeVoices();

/** Without a server, or where the user wants neither it nor this use of AI, the voices of the device speak. */
export const canUseServerVoice = (): boolean =>
  isBackendInReach() &&
  enableAIFeatures(AiFeature.TextToSpeech) &&
  speechSettings.aiTutorVoice.getNonReactive() !== "onDevice";

/** That in which AI writes for the user, unless somebody knows that of the text. */
const usualLanguage = (): string =>
  (Tracker.nonreactive(getAiGenerationLanguage) ?? getInterfaceLocale()).split("-")[0] || "en";

/** What is read next: no silence comes before it then. */
export const prepareServerVoice = (text: string, languageIso = usualLanguage()): Promise<void> =>
  madeVoices.prefetch(text, languageIso);

/** Says the text with a voice of the server, in the manner of `speakOnDevice`. "failed" also when there is none today. */
export function speakFromServer(text: string, options: DeviceSpeechOptions = {}): DeviceSpeech {
  const { languageIso = usualLanguage(), rate = 1, volume = 1 } = options;
  // Aborted both by `finish` and by `stop`, so it also tells whether this speech is over.
  const request = new AbortController();
  const sound = new GrowingSound();
  let audio: HTMLAudioElement | undefined;
  let chosen = { rate, volume };
  let isPaused = false;
  let hasStarted = false;
  let frame = 0;
  // Runs before each new piece as well as at the end. The address has to be read before the
  // attribute goes, and only a blob is revoked, as the address of a recording was not made here.
  const free = () => {
    cancelAnimationFrame(frame);
    audio?.pause();
    if (audio?.src.startsWith("blob:")) URL.revokeObjectURL(audio.src);
    audio?.removeAttribute("src");
    audio = undefined;
  };
  // Only the first call counts. The abort comes before `onEnd`, so an error that follows from the
  // clearing up is not reported as a second end. After `stop` there is no `onEnd` at all.
  const finish = (how: "ended" | "failed") => {
    if (request.signal.aborted) return;
    request.abort();
    free();
    options.onEnd?.(how);
  };
  // A pause that comes at once refuses it too.
  const play = () => void audio?.play().catch(() => isPaused || finish("failed"));
  const applySound = () => {
    // A rate of 0 becomes 1, while a volume of 0 stays and mutes.
    if (audio) Object.assign(audio, { playbackRate: chosen.rate || 1, volume: chosen.volume });
  };
  let wordAt: ReturnType<typeof wordFinder> = () => undefined;
  // `follow` runs with every frame; this lets `onWord` tell each word once as it is reached.
  let lastStart = -1;
  // `currentTime` starts from 0 in every piece, so `startSeconds` is added: half a second into a
  // piece that begins at 2 is 2500 ms of the whole.
  const begin = (url: string, startSeconds: number, onEnded: () => void) => {
    free();
    audio = new Audio(url);
    applySound();
    audio.onplaying = () => {
      // The event comes again with each piece and after each pause, but the start is told once.
      if (!hasStarted) options.onStart?.();
      hasStarted = true;
    };
    audio.onended = onEnded;
    audio.onerror = () => finish("failed");
    const follow = () => {
      // A word is known only when all has come.
      const word = wordAt(1000 * (startSeconds + audio!.currentTime));
      if (word && word.start !== lastStart) options.onWord?.(word.start, word.end);
      lastStart = word?.start ?? lastStart;
      frame = requestAnimationFrame(follow);
    };
    follow();
    // When paused between two pieces, the next one is only made ready, and `resume` plays it.
    if (!isPaused) play();
  };
  // Waits until there is another piece. None means that everything has been played.
  const playNext = async () => {
    const piece = await sound.next();
    if (request.signal.aborted) return;
    if (piece) begin(URL.createObjectURL(piece.file), piece.startSeconds, playNext);
    else finish("ended");
  };
  const load = async () => {
    let isFirst = true;
    try {
      const voice = await madeVoices.load(text, languageIso, request.signal, (...samples) => {
        sound.add(...samples);
        // The first samples start the playing, long before `load` resolves if the voice is still
        // being made.
        if (isFirst) void playNext();
        isFirst = false;
      });
      // `follow` looks the variable up at every frame, so words are told from here on even in a
      // piece that is already playing.
      wordAt = wordFinder(text, voice.characterTimesMs);
      sound.end();
      // The stream ended well but brought no sound.
      if (isFirst) finish("failed");
    } catch (error) {
      if (request.signal.aborted) return;
      // Once something was heard, a whole recording would begin again from the start, so this
      // counts as a failure.
      if (!isFirst) throw error;
      // A server may have only whole recordings, which tell no words.
      const url = await fetchTextToSpeechAudioUrl(text, languageIso);
      if (!request.signal.aborted) begin(url, 0, () => finish("ended"));
    }
  };
  load().catch(() => finish("failed"));
  return {
    // Because this exists, the player can alter speed and volume without starting the speech anew.
    // The values are kept for later pieces too.
    change(next) {
      chosen = next;
      applySound();
    },
    pause() {
      isPaused = true;
      audio?.pause();
    },
    resume() {
      isPaused = false;
      play();
    },
    stop() {
      request.abort();
      free();
    },
  };
}

async function fetchTextToSpeechAudioUrl(text: string, languageIso: string): Promise<string> {
  try {
    const { url } = await callServerApi<{ url: string }>("/ai/text_to_speech", {
      method: "POST",
      data: { text, provider: "gemini", geminiConfig: { model: SPEECH_MODEL, languageIso } },
    });
    return url;
  } catch (error) {
    // The log gets the length of the text, not the text.
    addPersistedLog("text_to_speech", "tts_generation_failed", {
      provider: "gemini",
      inputCharacters: text.length,
      errorCode: error instanceof DomainError ? error.code : "unknown",
    });
    toast.error(translate("Error generating TTS audio"), { id: "tts-error" });
    // Thrown on so that the speech ends as "failed", upon which the player turns to the device.
    throw error;
  }
}
