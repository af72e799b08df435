/** Two short tones, the second one higher. */
const lessonDone = [
  { frequency: 660, at: 0, length: 0.14 },
  { frequency: 990, at: 0.12, length: 0.3 },
];

const LOUDNESS = 0.08;

/** Browsers let a page sound only after a press on it; without a device it stays silent. */
export function playLessonSound(name: "lessonDone"): void {
  const tones = { lessonDone }[name];
  try {
    const context = new AudioContext();
    for (const { frequency, at, length } of tones) {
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
