/*
 * Records screen and microphone as a row of short WebM films and measures how long somebody spoke
 * in each. A timer closes the current `MediaRecorder` and begins the next; when a recorder has
 * stopped, its film, duration and speech time go to `onSlice`. `stop` ends the timer, waits for
 * the last film to be handed over, and only then lets go of the microphone and the screen.
 */
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { RecorderOptions, SliceRecorder } from "./reward_session.ts";

const SLICE_MS = 30_000;
const LISTENS_EVERY_MS = 100;
/** Louder than a room in which nobody speaks. */
const SPEECH_LEVEL = 0.02;

/** Each slice is a whole film: one that is lost takes no other along. */
export function recordInSlices(options: RecorderOptions): SliceRecorder {
  const { sessionId, segment, microphone, screen, onSlice, onSharingEnded } = options;
  const stream = new MediaStream([...screen.getVideoTracks(), ...microphone.getAudioTracks()]);
  const release = () => {
    for (const track of [...microphone.getTracks(), ...screen.getTracks()]) track.stop();
  };
  const meter = new SpeechMeter(microphone);
  let recordedMs = 0;
  let index = 0;
  let current: { recorder: MediaRecorder; begunAt: number; done: Promise<void> } | undefined;

  const begin = () => {
    // A new recorder for each slice, because later chunks of a single one lack the WebM header and
    // can't be played alone.
    const recorder = new MediaRecorder(stream, { mimeType: "video/webm" });
    const begunAt = currentTimeMs();
    const parts: Blob[] = [];
    recorder.ondataavailable = ({ data }) => void parts.push(data);
    const done = new Promise<void>((resolve) => {
      // The browser delivers the remaining data before it fires this event, so `parts` is complete
      // here. `onSlice` is called before `done` resolves, so whoever awaits `stop` knows that the
      // last slice was handed over.
      recorder.onstop = () => {
        const durationMs = currentTimeMs() - begunAt;
        recordedMs += durationMs;
        const blob = new Blob(parts, { type: "video/webm" });
        const fields = { sessionId, segment, index: index++ };
        void onSlice({ blob, durationMs, speechMs: meter.take(), fields });
        resolve();
      };
    });
    recorder.start();
    current = { recorder, begunAt, done };
  };
  const endSlice = async () => {
    const ended = current;
    current = undefined;
    // A recorder becomes inactive by itself when its tracks end; then there is only its promise to
    // wait for.
    if (ended && ended.recorder.state !== "inactive") ended.recorder.stop();
    await ended?.done;
  };

  try {
    begin();
  } catch (error) {
    // The meter already runs its timer and audio context at this point, and the caller gets no
    // recorder with which to stop them.
    meter.stop();
    release();
    throw error;
  }
  const timer = setInterval(() => {
    // Not awaited: the old recorder is told to stop before the first wait inside, so the next
    // slice begins at once.
    void endSlice();
    begin();
  }, SLICE_MS);
  // Fires when the user or the browser ends the sharing, not when `release` stops the tracks.
  screen.getVideoTracks()[0]?.addEventListener("ended", onSharingEnded);
  return {
    get recordedMs() {
      // After two slices of 30,000 ms and 12,000 ms into the third, this gives 72,000.
      return recordedMs + (current ? currentTimeMs() - current.begunAt : 0);
    },
    async stop() {
      clearInterval(timer);
      await endSlice();
      meter.stop();
      release();
    },
  };
}

/** For how long somebody has spoken. */
class SpeechMeter {
  private readonly context = new AudioContext();
  private readonly analyser = this.context.createAnalyser();
  /**
   * Used again for each measurement; its length depends on the analyser, so the fields must stay
   * in this order.
   */
  private readonly samples = new Float32Array(this.analyser.fftSize);
  private readonly timer: ReturnType<typeof setInterval>;
  private speechMs = 0;

  constructor(microphone: MediaStream) {
    // The analyser is not connected to an output, so the user doesn't hear their own voice.
    this.context.createMediaStreamSource(microphone).connect(this.analyser);
    this.timer = setInterval(() => {
      this.analyser.getFloatTimeDomainData(this.samples);
      // The mean of the squares, whose root is the loudness: samples of 0.03 and -0.03 give 0.03,
      // which is above the level and adds 100 ms.
      const power = this.samples.reduce((sum, sample) => sum + sample * sample, 0) / this.samples.length;
      if (Math.sqrt(power) > SPEECH_LEVEL) this.speechMs += LISTENS_EVERY_MS;
    }, LISTENS_EVERY_MS);
  }

  take(): number {
    const taken = this.speechMs;
    this.speechMs = 0;
    return taken;
  }

  stop(): void {
    clearInterval(this.timer);
    void this.context.close();
  }
}
