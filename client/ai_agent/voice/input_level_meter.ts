import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

const SILENCE: readonly number[] = [0, 0, 0, 0, 0];
const SPEECH = 0.15;
/** What counts as no sound, and from there to what counts as loud, in decibels. */
const [QUIETEST, RANGE] = [-50, 35];

/** How loud the microphone was lately. */
export class InputLevelMeter {
  private readonly lately = new ReactiveVar(SILENCE, Object.is, "inputLevels");

  /** From 0 to 1, the newest last. Reactive. */
  get levels(): readonly number[] {
    return this.lately.get();
  }

  get speaking(): boolean {
    return this.lately.getNonReactive().some((level) => level > SPEECH);
  }

  push(samples: Int16Array): void {
    if (samples.length === 0) return;
    let sum = 0;
    for (const sample of samples) sum += (sample / 32_768) ** 2;
    const decibels = 10 * Math.log10(sum / samples.length);
    const level = Math.min(1, Math.max(0, (decibels - QUIETEST) / RANGE));
    this.lately.set([...this.lately.getNonReactive().slice(1), level]);
  }

  reset(): void {
    this.lately.set(SILENCE);
  }
}
