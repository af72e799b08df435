import { readHeardSamples } from "#client/ui/sound/heard_samples.ts";
import { tutorVoice } from "../needs.ts";
import { SAMPLE_RATE } from "./transcription_line.ts";

export interface Microphone {
  setPaused(isPaused: boolean): void;
  close(): void;
}

export interface MicrophoneListener {
  onSamples(samples: Int16Array<ArrayBuffer>): void;
  /** Another tutor listens now, perhaps in another window, or the device has gone. */
  onLost(): void;
}

/** Two windows would hear each other's tutors, so the last one that asks has the microphone. */
export async function openMicrophone({ onSamples, onLost }: MicrophoneListener): Promise<Microphone> {
  const deviceId = await tutorVoice().microphoneId();
  // The chosen device is a wish: it may be unplugged.
  const wish = deviceId ? { deviceId: { ideal: deviceId } } : {};
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { ...wish, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  });
  const closing = new AbortController();
  const close = () => {
    closing.abort();
    for (const track of stream.getTracks()) track.stop();
  };
  const lose = () => {
    if (closing.signal.aborted) return;
    close();
    onLost();
  };
  void navigator.locks
    .request("tutorVoice", { steal: true }, () => new Promise((free) => closing.signal.addEventListener("abort", free)))
    .catch(lose);
  const listen = async () => {
    for await (const samples of readHeardSamples(stream, SAMPLE_RATE, closing.signal)) onSamples(samples);
  };
  void listen().finally(lose);
  return {
    setPaused: (isPaused) => {
      for (const track of stream.getAudioTracks()) track.enabled = !isPaused;
    },
    close,
  };
}
