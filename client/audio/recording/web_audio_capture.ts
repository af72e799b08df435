import { reportAudioError } from "../audio_log.ts";
import type { RecordingAudioSource } from "./recording_settings.ts";
import type { SoundFile } from "./sound_file.ts";

/** Something that records into a file: from a microphone, from the sound of the computer. */
export interface Capture {
  /** Resolves when the recorder has given its last sound to the file, which may still wait for the disk. */
  stop(): Promise<{ hadAudioChunks: boolean }>;
  /** An unplugged microphone ends the recorder without an error. */
  onEndedByItself(listener: () => void): void;
}

/** The user has shared something without its sound. */
export class MissingTabAudioError extends Error {
  readonly code = "missing_tab_audio";
}

const MIME_TYPE = "audio/webm;codecs=opus";
/** 29 MB an hour. */
const BITS_PER_SECOND = 64_000;
/** What is lost at worst when the program is killed, with a little on its way. */
const CHUNK_MS = 500;

/** Asks the user for access when that is needed, and for what to share. */
export async function openAudioInput(source: RecordingAudioSource, deviceId?: string | null): Promise<MediaStream> {
  if (source === "microphone") {
    // The chosen device is a wish: it may be unplugged. A lecturer far away is no echo and no noise.
    const wish = deviceId ? { deviceId: { ideal: deviceId } } : {};
    return navigator.mediaDevices.getUserMedia({
      audio: { ...wish, echoCancellation: false, noiseSuppression: false },
    });
  }
  const shared = await navigator.mediaDevices.getDisplayMedia({ audio: true, video: true });
  if (shared.getAudioTracks().length > 0) return shared;
  stopInput(shared);
  throw new MissingTabAudioError("What was shared has no sound");
}

export function stopInput(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** Whether the stream still brings sound. */
export const isInputLive = (stream: MediaStream) =>
  stream.getAudioTracks().some((track) => track.readyState === "live");

export class WebAudioCapture implements Capture {
  private readonly recorder: MediaRecorder;
  private readonly hasStopped: Promise<void>;
  private intentionalWebStop = false;
  private audioChunkCount = 0;
  private readonly pendingChunkWrites = new Set<Promise<void>>();
  /** Chunks in the order of their events: reading one may take longer than reading the next. */
  private handedOver: Promise<void> = Promise.resolve();
  private lastWebDataEventAt?: number;
  private lastWebNonemptyEventAt?: number;
  private readonly endListeners: (() => void)[] = [];
  private readonly chunkListeners: (() => void)[] = [];
  private readonly wakeLock = new ScreenWakeLock();

  constructor(
    readonly audioStream: MediaStream,
    private readonly file: SoundFile,
  ) {
    const sound = new MediaStream(audioStream.getAudioTracks());
    this.recorder = new MediaRecorder(sound, { mimeType: MIME_TYPE, audioBitsPerSecond: BITS_PER_SECOND });
    this.recorder.ondataavailable = ({ data }) => this.take(data);
    this.hasStopped = new Promise((resolve) => {
      this.recorder.onstop = () => {
        this.wakeLock.release();
        resolve();
        if (!this.intentionalWebStop) for (const listener of this.endListeners) listener();
      };
    });
    this.recorder.start(CHUNK_MS);
    this.wakeLock.hold();
  }

  async stop(): Promise<{ hadAudioChunks: boolean }> {
    this.wakeLock.release();
    const wasRunning = this.recorder.state !== "inactive";
    this.intentionalWebStop = true;
    if (wasRunning) this.recorder.stop();
    // The last sound comes after `stop()` has returned, and before the event.
    await this.hasStopped;
    await this.handedOver;
    return { hadAudioChunks: this.audioChunkCount > 0 || wasRunning };
  }

  onEndedByItself(listener: () => void): void {
    this.endListeners.push(listener);
  }

  /** Whenever sound has come. */
  onChunk(listener: () => void): void {
    this.chunkListeners.push(listener);
  }

  getAudioChunkCount = (): number => this.audioChunkCount;

  /** For reports of failures. */
  getWebCaptureDiagnostics(): Record<string, unknown> {
    try {
      const tracks = this.audioStream.getAudioTracks();
      const ageOf = (time?: number) => (time === undefined ? null : Math.max(0, Math.round(performance.now() - time)));
      return {
        webCaptureInspection: "available",
        webRecorderState: this.recorder.state,
        webIntentionalStop: this.intentionalWebStop,
        webStreamActive: this.audioStream.active,
        webAudioTrackCount: tracks.length,
        webLiveAudioTrackCount: tracks.filter((track) => track.readyState === "live").length,
        webMutedAudioTrackCount: tracks.filter((track) => track.muted).length,
        webDisabledAudioTrackCount: tracks.filter((track) => !track.enabled).length,
        webPendingChunkWrites: this.pendingChunkWrites.size,
        webLastDataEventAgeMs: ageOf(this.lastWebDataEventAt),
        webLastNonemptyEventAgeMs: ageOf(this.lastWebNonemptyEventAt),
      };
    } catch {
      return { webCaptureInspection: "unavailable" };
    }
  }

  private take(data: Blob): void {
    this.lastWebDataEventAt = performance.now();
    if (data.size === 0) return;
    this.lastWebNonemptyEventAt = this.lastWebDataEventAt;
    this.audioChunkCount++;
    for (const listener of this.chunkListeners) listener();
    const bytes = data.arrayBuffer();
    const handOver = async () => {
      const write = this.file.append(new Uint8Array(await bytes));
      this.pendingChunkWrites.add(write);
      void write.finally(() => this.pendingChunkWrites.delete(write));
    };
    // One that cannot be read must not hold back all that follow.
    this.handedOver = this.handedOver.then(handOver).catch((error) => reportAudioError("chunk-read", error));
  }
}

/** Keeps the computer awake. The browser drops it whenever the window is hidden. */
class ScreenWakeLock {
  private isWanted = false;
  private sentinel?: WakeLockSentinel;

  hold(): void {
    this.isWanted = true;
    document.addEventListener("visibilitychange", this.request);
    void this.request();
  }

  release(): void {
    this.isWanted = false;
    document.removeEventListener("visibilitychange", this.request);
    // The system may have let it go already.
    void this.sentinel?.release().catch(() => {});
    this.sentinel = undefined;
  }

  private readonly request = async (): Promise<void> => {
    if (document.visibilityState !== "visible") return;
    const sentinel = await navigator.wakeLock?.request("screen").catch(() => undefined);
    if (this.isWanted) this.sentinel = sentinel;
    else void sentinel?.release();
  };
}
