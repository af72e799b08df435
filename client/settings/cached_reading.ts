import { Computation, Dependency } from "#client/runtime/signals/tracker.ts";

/** A reactive reading that is done again only after something that it read has changed. For values read in hot loops. */
export class CachedReading<T> {
  private readonly readers = new Dependency();
  private computation?: Computation;
  private value!: T;

  constructor(
    private readonly read: () => T,
    private readonly name: string,
  ) {}

  get(): T {
    this.readers.depend();
    if (!this.computation) this.computation = new Computation(this.name, () => this.readers.changed(this.name));
    else if (!this.computation.invalidated) return this.value;
    this.value = this.computation.track(this.read);
    return this.value;
  }
}
