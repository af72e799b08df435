/** Two short tones each: up for what is good, and down. */
const sounds = {
  lessonDone: [
    { frequency: 660, at: 0, length: 0.14 },
    { frequency: 990, at: 0.12, length: 0.3 },
  ],
  correct: [
    { frequency: 784, at: 0, length: 0.1 },
    { frequency: 1175, at: 0.08, length: 0.2 },
  ],
  wrong: [
    { frequency: 294, at: 0, length: 0.12 },
    { frequency: 220, at: 0.1, length: 0.22 },
  ],
};

const LOUDNESS = 0.08;

/** Browsers let a page sound only after a press on it; without a device it stays silent. */
export function playLessonSound(name: keyof typeof sounds): void {
  try {
    const context = new AudioContext();
    for (const { frequency, at, length } of sounds[name]) {
      const [oscillator, gain] = [context.createOscillator(), context.createGain()];
      const begin = context.currentTime + at;
      oscillator.frequency.value = frequency;
      gain.gain.setValueAtTime(LOUDNESS, begin);
      gain.gain.exponentialRampToValueAtTime(0.0001, begin + length);
      oscillator.connect(gain).connect(context.destination);
      oscillator.start(begin);
      oscillator.stop(begin + length);
      oscillator.onended = () => at > 0 && void context.close();
    }
  } catch {
    // Nobody needs the sound.
  }
}
