const runningTimers = new Set<NamedTimer>();

/** A delayed call that can be put off: for saving, syncing and other work that follows a burst of events. */
export class NamedTimer {
  private timeout?: ReturnType<typeof setTimeout>;

  constructor(
    readonly name: string,
    private readonly callback: () => void,
    private readonly delayMs: number,
  ) {}

  startOrRestart(): void {
    this.cancel();
    this.startIfNotRunning();
  }

  startIfNotRunning(): void {
    if (this.timeout !== undefined) return;
    runningTimers.add(this);
    this.timeout = setTimeout(() => {
      this.forget();
      this.callback();
    }, this.delayMs);
  }

  cancel(): void {
    clearTimeout(this.timeout);
    this.forget();
  }

  get isRunning(): boolean {
    return this.timeout !== undefined;
  }

  private forget(): void {
    this.timeout = undefined;
    runningTimers.delete(this);
  }
}

/** One text for each running timer, for debug reports. */
export function getRunningTimersDebugList(): string[] {
  return [...runningTimers].map((timer) => timer.name);
}
