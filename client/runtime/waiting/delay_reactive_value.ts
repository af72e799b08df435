import { ReactiveVar } from "../signals/reactive_var.ts";
import { Tracker } from "../signals/tracker.ts";
import { NamedTimer } from "./named_timer.ts";

/** A value that follows the source once that has stood still for the delay: short changes do not show in it. */
export function delayReactiveValue<T>(source: { get(): T }, delayMs: number, name: string): ReactiveVar<T> {
  const read = () => source.get();
  const delayed = new ReactiveVar(Tracker.nonreactive(read), undefined, name);
  const timer = new NamedTimer(name, () => delayed.set(Tracker.nonreactive(read)), delayMs);
  Tracker.runOnDepsChange(read, () => timer.startOrRestart(), name);
  return delayed;
}
