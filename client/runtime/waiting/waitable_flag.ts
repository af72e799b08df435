/*
 * Links a flag to the reactive system: reading through `getReactive` registers the running
 * computation, and `onChange` tells the same dependency that the value has changed.
 */
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import { Dependency } from "../signals/computation.ts";

/** A `SimpleFlag` that reactive readers can watch. */
export class WaitableFlag extends SimpleFlag {
  private readonly dependency = new Dependency();

  /**
   * Reading `triggered` directly gives the same value but registers nobody.
   */
  getReactive(): boolean {
    this.dependency.depend();
    return this.triggered;
  }

  protected override onChange(): void {
    this.dependency.changed(this.name);
  }
}
