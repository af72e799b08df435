import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

export interface WaveformData {
  /** Loudness from 0 to 1, the newest last. */
  amplitudes: readonly number[];
  /** The loudest of them. */
  maxAmplitude: number;
  /** Sound is coming in now. */
  isActive: boolean;
}

const SILENCE: WaveformData = { amplitudes: [], maxAmplitude: 0, isActive: false };
const MOST_AMPLITUDES = 120;
const MEASURE_MS = 100;
/** Even a quiet room is louder. */
const LEAST_AMPLITUDE = 0.0001;
const SILENCE_MS = 20_000;

let context: AudioContext | undefined;

/** One for the whole page: a browser allows only a few. */
function getSharedAudioContext(): AudioContext {
  if (!context || context.state === "closed") context = new AudioContext();
  if (context.state === "suspended") void context.resume();
  return context;
}

export async function resumeSharedAudioContext(): Promise<AudioContext> {
  const shared = getSharedAudioContext();
  if (shared.state === "suspended") await shared.resume();
  return shared;
}

export const getSharedAudioDestination = (): AudioDestinationNode => getSharedAudioContext().destination;

/** How loud it was lately, for waves and bars on screen. */
export class WaveformTracker {
  private readonly data = new ReactiveVar(SILENCE, undefined, "waveformData");
  private detachSource?: () => void;
  private heardAt = 0;
  private isSilent = false;

  /** `tellOfSilence`: nothing at all has come in for a while, or something does again. */
  constructor(private readonly tellOfSilence?: (isSilent: boolean) => void) {}

  /** Reactive. */
  getWaveFormData = (): WaveformData => this.data.get();

  attach(stream: MediaStream): void {
    this.detach();
    this.heardAt = performance.now();
    const shared = getSharedAudioContext();
    const source = shared.createMediaStreamSource(stream);
    const analyser = new AnalyserNode(shared, { fftSize: 2048 });
    source.connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    const timer = setInterval(() => {
      analyser.getFloatTimeDomainData(samples);
      this.add(Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length));
    }, MEASURE_MS);
    this.detachSource = () => {
      clearInterval(timer);
      source.disconnect();
    };
  }

  /** The wave stays as it is, at rest. */
  detach(): void {
    this.detachSource?.();
    this.detachSource = undefined;
    this.setSilent(false);
    this.data.set({ ...this.data.getNonReactive(), isActive: false });
  }

  clear(): void {
    this.detach();
    this.data.set(SILENCE);
  }

  private setSilent(isSilent: boolean): void {
    if (isSilent === this.isSilent) return;
    this.isSilent = isSilent;
    this.tellOfSilence?.(isSilent);
  }

  private add(amplitude: number): void {
    const now = performance.now();
    if (amplitude > LEAST_AMPLITUDE) this.heardAt = now;
    this.setSilent(now - this.heardAt > SILENCE_MS);
    const amplitudes = [...this.data.getNonReactive().amplitudes, amplitude].slice(-MOST_AMPLITUDES);
    this.data.set({ amplitudes, maxAmplitude: Math.max(...amplitudes), isActive: true });
  }
}
