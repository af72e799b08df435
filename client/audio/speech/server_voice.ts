import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import type { DeviceSpeech, DeviceSpeechOptions } from "./device_voice.ts";

interface MadeSpeech {
  url: string;
  fromCache: boolean;
  costInMillicents: number;
}

/** Without a server, or with this use of AI switched off, the voices of the device speak. */
export const canUseServerVoice = (): boolean => isBackendInReach() && enableAIFeatures(AiFeature.TextToSpeech);

/** Says the text with a voice of the server, in the manner of `speakOnDevice`. "failed" also when there is none today. */
export function speakFromServer(text: string, options: DeviceSpeechOptions = {}): DeviceSpeech {
  let audio: HTMLAudioElement | undefined;
  let isOver = false;
  let isPaused = false;
  const finish = (how: "ended" | "failed") => {
    if (isOver) return;
    isOver = true;
    options.onEnd?.(how);
  };
  const play = () => void audio?.play().catch(() => finish("failed"));
  void fetchTextToSpeechAudioUrl(text, options.languageIso).then(
    (url) => {
      if (isOver) return;
      audio = new Audio(url);
      audio.playbackRate = options.rate || 1;
      audio.volume = options.volume ?? 1;
      audio.onplaying = () => options.onStart?.();
      audio.onended = () => finish("ended");
      audio.onerror = () => finish("failed");
      if (!isPaused) play();
    },
    () => finish("failed"),
  );
  return {
    pause() {
      isPaused = true;
      audio?.pause();
    },
    resume() {
      isPaused = false;
      play();
    },
    stop() {
      isOver = true;
      audio?.pause();
      audio?.removeAttribute("src");
    },
  };
}

async function fetchTextToSpeechAudioUrl(text: string, languageIso = "en"): Promise<string> {
  try {
    const { url } = await callServerApi<MadeSpeech>("/ai/text_to_speech", {
      method: "POST",
      data: { text, provider: "gemini", geminiConfig: { model: "gemini-3.8-flash-lite-tts", languageIso } },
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
