import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import type { DeviceSpeech, DeviceSpeechOptions } from "./device_voice.ts";
import { MadeVoices, wordFinder } from "./made_voice.ts";
import { speechSettings } from "./speech_settings.ts";

const MODEL = "gemini-3.8-flash-lite-tts";

const madeVoices = new MadeVoices();

/** Without a server, or where the user wants neither it nor this use of AI, the voices of the device speak. */
export const canUseServerVoice = (): boolean =>
  isBackendInReach() &&
  enableAIFeatures(AiFeature.TextToSpeech) &&
  speechSettings.aiTutorVoice.getNonReactive() !== "onDevice";

/** What is read next: no silence comes before it then. */
export const prepareServerVoice = (text: string, languageIso = "en"): void => madeVoices.prefetch(text, languageIso);

/** Says the text with a voice of the server, in the manner of `speakOnDevice`. "failed" also when there is none today. */
export function speakFromServer(text: string, options: DeviceSpeechOptions = {}): DeviceSpeech {
  const { languageIso = "en", rate = 1, volume = 1 } = options;
  const request = new AbortController();
  let audio: HTMLAudioElement | undefined;
  let isPaused = false;
  let frame = 0;
  const free = () => {
    cancelAnimationFrame(frame);
    audio?.pause();
    if (audio?.src.startsWith("blob:")) URL.revokeObjectURL(audio.src);
    audio?.removeAttribute("src");
  };
  const finish = (how: "ended" | "failed") => {
    if (request.signal.aborted) return;
    request.abort();
    free();
    options.onEnd?.(how);
  };
  const play = () => void audio?.play().catch(() => finish("failed"));
  const begin = (url: string, wordAt?: ReturnType<typeof wordFinder>) => {
    if (request.signal.aborted) return;
    audio = new Audio(url);
    change({ rate, volume });
    audio.onplaying = () => options.onStart?.();
    audio.onended = () => finish("ended");
    audio.onerror = () => finish("failed");
    let lastStart = -1;
    const follow = () => {
      const word = wordAt!(1000 * audio!.currentTime);
      if (word && word.start !== lastStart) options.onWord?.(word.start, word.end);
      lastStart = word?.start ?? lastStart;
      frame = requestAnimationFrame(follow);
    };
    if (wordAt) follow();
    if (!isPaused) play();
  };
  const change = (sound: { rate: number; volume: number }) => {
    if (audio) Object.assign(audio, { playbackRate: sound.rate || 1, volume: sound.volume });
  };
  madeVoices
    .load(text, languageIso, request.signal)
    .then(
      ({ wav, characterTimesMs }) => begin(URL.createObjectURL(wav), wordFinder(text, characterTimesMs)),
      // A server may have only whole recordings, which tell no words.
      async () => !request.signal.aborted && begin(await fetchTextToSpeechAudioUrl(text, languageIso)),
    )
    .catch(() => finish("failed"));
  return {
    change,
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
      data: { text, provider: "gemini", geminiConfig: { model: MODEL, languageIso } },
    });
    return url;
  } catch (error) {
    addPersistedLog("text_to_speech", "tts_generation_failed", {
      provider: "gemini",
      inputCharacters: text.length,
      errorCode: error instanceof DomainError ? error.code : "unknown",
    });
    toast.error(translate("Error generating TTS audio"), { id: "tts-error" });
    throw error;
  }
}
