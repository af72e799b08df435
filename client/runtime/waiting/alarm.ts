/** Wakes everybody who waits at that moment. A trigger that nobody waits for is not remembered. */
export class Alarm {
  private awaiters: (() => void)[] = [];

  constructor(readonly debugName: string) {}

  waitUntilAlarm(): Promise<void> {
    return new Promise((wake) => this.awaiters.push(wake));
  }

  triggerAlarm(): void {
    const awaiters = this.awaiters;
    this.awaiters = [];
    for (const wake of awaiters) wake();
  }
}
