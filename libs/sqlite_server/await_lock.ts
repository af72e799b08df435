/** A lock that goes to whoever has waited longest. */
export class KessaroAwaitLock {
  private isHeld = false;
  private readonly waiters = new Set<() => void>();

  get acquired(): boolean {
    return this.isHeld;
  }

  /** Fails when the lock does not come within `timeout` milliseconds. */
  async acquireAsync(timeout?: number): Promise<void> {
    if (this.tryAcquire()) return;
    await new Promise<void>((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const take = () => {
        clearTimeout(timer);
        resolve();
      };
      this.waiters.add(take);
      if (timeout === undefined) return;
      timer = setTimeout(() => {
        this.waiters.delete(take);
        reject(new Error("Timed out waiting for lock"));
      }, timeout);
    });
  }

  /** Answers whether it was free. */
  tryAcquire(): boolean {
    if (this.isHeld) return false;
    this.isHeld = true;
    return true;
  }

  release(): void {
    if (!this.isHeld) throw new Error("Cannot release an unacquired lock");
    const [next] = this.waiters;
    if (next) {
      this.waiters.delete(next);
      next();
    } else this.isHeld = false;
  }
}
