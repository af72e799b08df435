const heldFlags = new Set<SimpleFlag>();

/** The names of those under which something runs at this moment, for debug reports. */
export function getHeldFlags(): string[] {
  return Array.from(heldFlags, ({ name }) => name);
}

/**
 * A named boolean that orders asynchronous work on one thread: wait for a value, hold it as a lock, or let many calls
 * share one run. It passes from holder to holder without anybody seeing it false in between.
 */
export class SimpleFlag {
  /** The function that holds the flag as a lock, for debugging. */
  holder?: () => unknown;

  private isTriggered: boolean;
  private waitersForTrue: (() => void)[] = [];
  private waitersForFalse: (() => void)[] = [];
  /** Those who want to own the flag, first come, first served, from `firstInQueue` on: `shift` is slow for very many. */
  private lockQueue: (() => void)[] = [];
  private firstInQueue = 0;
  private nextSharedRun?: SharedRun;

  constructor(
    readonly name: string,
    initialValue = false,
  ) {
    this.isTriggered = initialValue;
  }

  get triggered(): boolean {
    return this.isTriggered;
  }

  /** Setting it false passes it on: to the next holder in the queue, else to the shared run that waits. */
  set(value: boolean): void {
    if (value === this.isTriggered) return;
    if (value) {
      this.change(true);
      const waiters = this.waitersForTrue;
      this.waitersForTrue = [];
      for (const wake of waiters) wake();
      return;
    }
    const passOn = this.lockQueue[this.firstInQueue];
    if (passOn) {
      this.leaveQueue();
      passOn();
    } else if (this.nextSharedRun) {
      void this.startSharedRun(this.nextSharedRun);
    } else {
      this.change(false);
      const waiters = this.waitersForFalse;
      this.waitersForFalse = [];
      for (const wake of waiters) wake();
    }
  }

  /** The flag may change again between a wake-up and the moment when the waiter runs, so waiters look again. */
  async waitUntilTrue(): Promise<void> {
    while (!this.isTriggered) await new Promise<void>((wake) => this.waitersForTrue.push(wake));
  }

  async waitUntilFalse(): Promise<void> {
    while (this.isTriggered) await new Promise<void>((wake) => this.waitersForFalse.push(wake));
  }

  /** Waits for its turn and then owns the flag; `set(false)` passes it on. */
  async waitUntilFalseThenSetTrue(): Promise<void> {
    if (this.isTriggered) await new Promise<void>((passOn) => this.lockQueue.push(passOn));
    else this.set(true);
  }

  /** Runs `fn` while nobody else holds the flag, in the order of the calls. */
  async withLock<T>(fn: () => T | Promise<T>): Promise<T> {
    await this.waitUntilFalseThenSetTrue();
    return this.holdWhile(fn);
  }

  /** Runs `fn` unless the flag is held: then it answers nothing at once. */
  async runIfNotTrue<T>(fn: () => T | Promise<T>): Promise<T | undefined> {
    if (this.isTriggered) return undefined;
    this.set(true);
    return this.holdWhile(fn);
  }

  /**
   * Folds calls together: those that come during a run share the next one, which executes the function of the first of
   * them. All get its result, or its failure.
   */
  runOneSimultaneously<T>(fn: () => T | Promise<T>): Promise<T> {
    this.nextSharedRun ??= new SharedRun(fn);
    const run = this.nextSharedRun;
    if (!this.isTriggered) void this.startSharedRun(run);
    return run.result as Promise<T>;
  }

  /** True while anybody waits for true, for false or for the lock. */
  hasAwaiters(): boolean {
    return this.waitersForTrue.length + this.waitersForFalse.length + this.lockQueue.length > 0;
  }

  /** Called after each visible change, before the waiters wake. */
  protected onChange(): void {}

  private change(value: boolean): void {
    this.isTriggered = value;
    this.onChange();
  }

  private leaveQueue(): void {
    this.firstInQueue++;
    if (2 * this.firstInQueue < this.lockQueue.length) return;
    this.lockQueue = this.lockQueue.slice(this.firstInQueue);
    this.firstInQueue = 0;
  }

  private async holdWhile<T>(fn: () => T | Promise<T>): Promise<T> {
    this.holder = fn;
    heldFlags.add(this);
    try {
      return await fn();
    } finally {
      this.holder = undefined;
      heldFlags.delete(this);
      this.set(false);
    }
  }

  private async startSharedRun(run: SharedRun): Promise<void> {
    this.nextSharedRun = undefined;
    this.set(true);
    heldFlags.add(this);
    await run.execute();
    heldFlags.delete(this);
    this.set(false);
  }
}

class SharedRun {
  readonly result: Promise<unknown>;
  private settle!: { resolve(value: unknown): void; reject(error: unknown): void };

  constructor(private readonly fn: () => unknown) {
    this.result = new Promise((resolve, reject) => {
      this.settle = { resolve, reject };
    });
  }

  async execute(): Promise<void> {
    try {
      this.settle.resolve(await this.fn());
    } catch (error) {
      this.settle.reject(error);
    }
  }
}
