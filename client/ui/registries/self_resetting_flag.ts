/** True from the first `setState` until some time after the last one. Not reactive: readers ask when they need to know. */
export class SelfResettingFlag {
  private state = false;
  private timer?: ReturnType<typeof setTimeout>;

  constructor(private readonly delayMs = 1000) {}

  getState(): boolean {
    return this.state;
  }

  setState(): void {
    this.state = true;
    this.resetStateAfterDelay();
  }

  resetStateAfterDelay(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.state = false;
    }, this.delayMs);
  }
}
