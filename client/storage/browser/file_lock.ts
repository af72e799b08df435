const DEFAULT_TIMEOUT_MS = 60_000;

/**
 * Makes one worker at a time the owner of a database file. Whoever keeps it longer than the time-out while another one waits
 * loses it: a worker that hangs must not lock people out of their notes.
 */
export class DatabaseFileLock {
  private release?: () => void;

  constructor(
    readonly lockName: string,
    /** Another worker has taken the lock away. */
    private readonly onLockSteal: () => void,
    private readonly abortTimeout = DEFAULT_TIMEOUT_MS,
  ) {}

  /** Exclusive all the same: readers in other workers wait too. Answers the name of the lock. */
  async acquireShared(): Promise<string> {
    if (this.release) throw new Error("prev lock no released!");
    try {
      await this.request({ signal: AbortSignal.timeout(this.abortTimeout) });
    } catch (error) {
      if (!isAbort(error)) throw error;
      await this.request({ steal: true });
    }
    return this.lockName;
  }

  releaseShared(): void {
    this.release?.();
    this.release = undefined;
  }

  upgradeToExclusive(): void {}

  downgradeFromExclusive(): void {}

  /** Resolves when the lock is granted; it is held until somebody releases or steals it. */
  private request(options: LockOptions): Promise<void> {
    return new Promise((resolve, reject) => {
      let release: (() => void) | undefined;
      const hold = () => {
        if (this.release) throw new Error("prev lock no released!");
        return new Promise<void>((end) => {
          release = end;
          this.release = end;
          resolve();
        });
      };
      navigator.locks.request(this.lockName, { mode: "exclusive", ...options }, hold).catch((error) => {
        console.warn(`The lock ${this.lockName}:`, error);
        if (release && String(error?.message).includes("steal")) {
          console.warn("Lock was stolen!");
          if (this.release === release) this.release = undefined;
          this.onLockSteal();
        } else reject(error);
      });
    });
  }
}

function isAbort(error: unknown): boolean {
  const name = (error as Error | undefined)?.name;
  return name === "AbortError" || name === "TimeoutError";
}
