import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

export interface FindState<Match = any> {
  /** In the order in which they stand, as far as the source is read. */
  matches: readonly Match[];
  current?: Match;
  isReading?: boolean;
}

/** Words that are looked for in a source on screen, by its find bar. */
export abstract class SourceFind<Match = any> {
  /** How often it was asked for since it opened: each time the field takes the caret. */
  readonly requests = new ReactiveVar(0, undefined, "SourceFind.requests");
  readonly state = new ReactiveVar<FindState<Match>>({ matches: [] }, Object.is, "SourceFind.state");

  abstract find(query: string): void;

  /** Brings a match into view, and marks it. */
  protected abstract show(match: Match): void;

  open(): void {
    this.requests.set(this.requests.getNonReactive() + 1);
  }

  close(): void {
    this.state.set({ matches: [] });
    this.requests.set(0);
  }

  /** Behind the last one comes the first. */
  step(by: 1 | -1): void {
    const { matches, current } = this.state.getNonReactive();
    if (current) this.choose(matches.at((matches.indexOf(current) + by) % matches.length)!);
  }

  protected choose(match: Match): void {
    this.state.set({ ...this.state.getNonReactive(), current: match });
    this.show(match);
  }
}
