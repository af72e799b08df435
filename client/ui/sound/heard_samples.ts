/* What a microphone hears, as services want it that listen to speech. */

/** Makes 16-bit samples at the rate that the service wants. What is left of one piece goes into the next. */
export class SampleConverter {
  private sum = 0;
  private count = 0;
  private phase = 0;

  constructor(private readonly rate: number) {}

  convert(samples: Float32Array, fromRate: number): Int16Array<ArrayBuffer> {
    const converted: number[] = [];
    for (const sample of samples) {
      this.sum += sample;
      this.count++;
      this.phase += this.rate;
      if (this.phase < fromRate) continue;
      this.phase -= fromRate;
      const mean = Math.max(-1, Math.min(1, this.sum / this.count));
      converted.push(Math.round(mean * 32_767));
      this.sum = this.count = 0;
    }
    return Int16Array.from(converted);
  }
}

// Chromium gives the sound of a track piece by piece.
declare const MediaStreamTrackProcessor: new (options: {
  track: MediaStreamTrack;
}) => {
  readable: ReadableStream<AudioData>;
};

/** About a hundred pieces a second, also while the window is hidden, where timers slow down. The recorder keeps its own track. */
export async function* readHeardSamples(
  stream: MediaStream,
  rate: number,
  stop: AbortSignal,
): AsyncGenerator<Int16Array<ArrayBuffer>> {
  const track = stream.getAudioTracks()[0]!.clone();
  const reader = new MediaStreamTrackProcessor({ track }).readable.getReader();
  const converter = new SampleConverter(rate);
  try {
    while (!stop.aborted) {
      const { done, value: sound } = await reader.read();
      if (done) return;
      const samples = new Float32Array(sound.numberOfFrames);
      sound.copyTo(samples, { planeIndex: 0, format: "f32-planar" });
      const converted = converter.convert(samples, sound.sampleRate);
      sound.close();
      yield converted;
    }
  } finally {
    void reader.cancel();
    track.stop();
  }
}
