import { SimpleFlag } from "#libs/shared/simple_flag.ts";

/** Lets operations on one database through, except while its file is being replaced. */
export class OperationGate {
  private readonly hasRunningOperationsFlag = new SimpleFlag("hasRunningOperations");
  private readonly blockNewOperationsFlag = new SimpleFlag("blockNewOperations");
  private runningOperations = 0;
  private lastEndedAt = performance.now();

  /**
   * Waits for replacements and then runs the operation. One that continues something already inside doesn't wait: the replacement
   * might be waiting for it.
   */
  async run<T>(operation: () => Promise<T>, isContinuation: () => boolean = () => false): Promise<T> {
    // The flag may be taken again before a waiter wakes, so counting comes in the same turn as the last look.
    while (this.blockNewOperationsFlag.triggered && !isContinuation())
      await this.blockNewOperationsFlag.waitUntilFalse();
    this.runningOperations++;
    this.hasRunningOperationsFlag.set(true);
    try {
      return await operation();
    } finally {
      this.runningOperations--;
      this.lastEndedAt = performance.now();
      this.hasRunningOperationsFlag.set(this.runningOperations > 0);
    }
  }

  isUnusedFor(milliseconds: number): boolean {
    return this.runningOperations === 0 && performance.now() - this.lastEndedAt >= milliseconds;
  }

  /** Runs the replacement once all operations inside have ended, and before any new one. */
  replace<T>(replacement: () => Promise<T>): Promise<T> {
    return this.blockNewOperationsFlag.withLock(async () => {
      while (this.hasRunningOperationsFlag.triggered) await this.hasRunningOperationsFlag.waitUntilFalse();
      return replacement();
    });
  }
}
