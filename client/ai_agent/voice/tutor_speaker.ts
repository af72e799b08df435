/** Plays a voice while it still comes. */
export interface TutorSpeaker {
  /** 16-bit samples in Base64. */
  play(data: string, sampleRate: number): void;
  /** Silence, at once. */
  interrupt(): void;
  setVolume(volume: number): void;
  close(): void;
}

/** `onSilent`: all has been heard that came so far. */
export function openTutorSpeaker(onSilent: () => void): TutorSpeaker {
  const context = new AudioContext();
  const loudness = new GainNode(context);
  loudness.connect(context.destination);
  const playing = new Set<AudioBufferSourceNode>();
  // In seconds on the clock of `context`: where the next piece may begin.
  let endsAt = 0;
  return {
    play(data, sampleRate) {
      const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0));
      // An odd last byte is dropped: 5 bytes give 2 samples.
      const samples = new Int16Array(bytes.buffer, 0, Math.floor(bytes.length / 2));
      if (samples.length === 0) return;
      const buffer = new AudioBuffer({ length: samples.length, sampleRate });
      buffer.copyToChannel(
        Float32Array.from(samples, (sample) => sample / 32_768),
        0,
      );
      const source = new AudioBufferSourceNode(context, { buffer });
      source.connect(loudness);
      // Runs `onSilent` only when the last queued piece has ended. If more sound comes after that,
      // it runs again.
      source.onended = () => playing.delete(source) && playing.size === 0 && onSilent();
      // Pieces follow each other without overlap. With `endsAt` at 2 and the clock at 1.5 the
      // piece starts at 2; with the clock at 3 it starts at once.
      endsAt = Math.max(endsAt, context.currentTime);
      source.start(endsAt);
      endsAt += buffer.duration;
      playing.add(source);
    },
    interrupt() {
      for (const source of playing) {
        // Stopping also fires `onended`, which would call `onSilent` for sound that was cut short.
        source.onended = null;
        source.stop();
      }
      playing.clear();
      endsAt = 0;
    },
    setVolume(volume) {
      loudness.gain.value = volume;
    },
    close: () => void context.close(),
  };
}
