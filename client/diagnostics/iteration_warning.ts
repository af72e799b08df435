import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { addInMemoryLog } from "./in_memory_log.ts";

/** Detectors that count at this moment, by the length of their period. One timer ends the period of a whole group. */
const groupsByPeriod = new Map<number, IterationWarning[]>();

/** Finds code that runs again and again without end. Cheap enough for hot paths. */
export class IterationWarning {
  private timesTriggeredInPeriod = 0;
  private isCounting = false;

  constructor(
    readonly name: string,
    private readonly threshold = 10,
    private readonly periodMs = 1000,
    private readonly onTrigger?: () => void,
  ) {}

  /** Counts one iteration; true when the period has seen too many, so that the caller can stop. */
  trigger(): boolean {
    if (!this.isCounting) this.startPeriod();
    const count = ++this.timesTriggeredInPeriod;
    if (count === this.threshold) {
      const text = `${this.name} triggered ${count} times in ${this.periodMs}ms at ${Date.now()}`;
      addInMemoryLog("loop_warnings", `Too Many Iterations: ${text}`);
      this.onTrigger?.();
    }
    return count >= this.threshold;
  }

  private startPeriod(): void {
    this.isCounting = true;
    const group = groupsByPeriod.get(this.periodMs);
    if (group) {
      group.push(this);
      return;
    }
    const started: IterationWarning[] = [this];
    groupsByPeriod.set(this.periodMs, started);
    setTimeout(() => {
      groupsByPeriod.delete(this.periodMs);
      for (const warning of started) {
        warning.isCounting = false;
        warning.timesTriggeredInPeriod = 0;
      }
    }, this.periodMs);
  }
}

/** One detector for each key, named after the map and the key. */
export class ThrottledTriggerMap extends LazyKeyedMap<string | number, IterationWarning> {
  constructor(name: string, threshold = 10, periodMs = 1000) {
    super((key) => new IterationWarning(`${name}.${key}`, threshold, periodMs));
  }

  trigger(key: string | number): void {
    this.get(key).trigger();
  }
}
