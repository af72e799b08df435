import { Alarm } from "./alarm.ts";

/** A holder whose value can be waited for. */
export class ValueCell<T> {
  /** What a selector answers while the value is not the one it waits for. */
  static readonly UNKNOWN: unique symbol = Symbol("unknown");

  private readonly changed = new Alarm("ValueCell");

  constructor(private value: T) {}

  get(): T {
    return this.value;
  }

  set(value: T): void {
    this.value = value;
    this.changed.triggerAlarm();
  }

  /** Waits until `select` gives an answer other than `UNKNOWN` for the current value, and answers that. */
  async whenAndGet<A>(select: (value: T) => A | typeof ValueCell.UNKNOWN): Promise<A> {
    for (;;) {
      const answer = select(this.value);
      if (answer !== ValueCell.UNKNOWN) return answer as A;
      await this.changed.waitUntilAlarm();
    }
  }
}
