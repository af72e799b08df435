import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

export const END_OF_ANSWER_MS = 1500;

/**
 * A spoken answer ends when its speaker has been silent for a while. Without the microphone nobody can tell, and the answer waits until
 * it is sent.
 */
export class SpokenAnswerCountdown {
  /** When the silence began. Nothing while nobody waits. */
  readonly endOfAnswerAt = new ReactiveVar<number | undefined>(undefined, Object.is, "endOfAnswer");
  private timer?: ReturnType<typeof setTimeout>;
  private held?: () => void;

  constructor(private readonly isListening: () => boolean) {}

  checkAfterQuiet(submit: () => void): void {
    this.hide();
    this.held = submit;
    if (!this.isListening()) return;
    this.endOfAnswerAt.set(performance.now());
    this.timer = setTimeout(() => this.submitHeldAnswer(), END_OF_ANSWER_MS);
  }

  /** The student goes on speaking. */
  hide(): void {
    clearTimeout(this.timer);
    this.endOfAnswerAt.set(undefined);
  }

  reset(): void {
    this.hide();
    this.held = undefined;
  }

  /** Answers whether there was one. */
  submitHeldAnswer(): boolean {
    const { held } = this;
    this.reset();
    held?.();
    return held !== undefined;
  }
}
