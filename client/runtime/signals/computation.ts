import { createReactiveSystem, type Link, type ReactiveNode } from "alien-signals/system";
import { schedule, unschedule } from "./flush_queue.ts";
import { countRun, performanceTrackers } from "./performance_trackers.ts";

let current: Computation | undefined;
let runCount = 0;
let nextId = 1;
const liveCountByName = new Map<string, number>();

const { link, unlink } = createReactiveSystem({
  update: () => true,
  notify() {},
  unwatched: (node) => (node as Dependency).onUnused?.(),
});

export function currentComputation(): Computation | undefined {
  return current;
}

/** Runs `fn` with no current computation, so that its reads record nothing. */
export function nonreactive<T>(fn: () => T): T {
  const outer = current;
  current = undefined;
  try {
    return fn();
  } finally {
    current = outer;
  }
}

/** How many computations of each name are not stopped, for debugging: a count that only grows is a leak. */
export function liveComputations(): { name: string; count: number }[] {
  return [...liveCountByName].map(([name, count]) => ({ name, count })).sort((a, b) => b.count - a.count);
}

/** One reactive source. */
export class Dependency implements ReactiveNode {
  flags = 1;
  subs?: Link = undefined;
  subsTail?: Link = undefined;
  deps?: Link = undefined;
  depsTail?: Link = undefined;

  /**
   * `onUnused` runs when the last dependent goes. A registry that removes its entry there must first see whether the
   * entry is still this dependency: another may have taken its place meanwhile.
   */
  constructor(public onUnused?: () => void) {}

  depend(): void {
    if (current && !current.stopped) link(this, current, current.runNumber);
  }

  /** `reason` is a debug text or value; it changes nothing. */
  changed(reason?: unknown): void {
    for (let edge = this.subs; edge; edge = edge.nextSub) {
      const reader = edge.sub as Computation;
      // A running reader that has not read this source again yet is not woken by its own write.
      if (edge.version >= reader.runNumber) reader.invalidate(reason);
    }
  }

  hasDependents(): boolean {
    return this.subs !== undefined;
  }
}

/** One reactive reading. It lives until its owner stops it, also when it was made inside another one. */
export class Computation implements ReactiveNode {
  flags = 2;
  subs?: Link = undefined;
  subsTail?: Link = undefined;
  deps?: Link = undefined;
  depsTail?: Link = undefined;

  readonly id = nextId++;
  invalidated = false;
  stopped = false;
  /** Why it was last invalidated or stopped, for debugging. */
  reason: unknown = undefined;
  /** The number of the run in progress, 0 between runs. */
  runNumber = 0;

  constructor(
    readonly name: string,
    private readonly rerun: (computation: Computation) => void,
    /** Before its name where runs are counted. */
    private readonly countPrefix = "",
  ) {
    liveCountByName.set(name, (liveCountByName.get(name) ?? 0) + 1);
  }

  /**
   * Runs `fn` and records what it reads. The old edges live until the new set is known: a source that is about to be
   * read again keeps its dependents meanwhile and is not unloaded.
   */
  track<T>(fn: () => T): T {
    const outer = current;
    current = this;
    this.runNumber = ++runCount;
    this.depsTail = undefined;
    this.invalidated = false;
    if (performanceTrackers.isCounting) countRun(this.countPrefix + this.name);
    try {
      return fn();
    } finally {
      current = outer;
      this.runNumber = 0;
      const lastRead = this.depsTail as Link | undefined;
      this.cutFrom(lastRead ? lastRead.nextDep : this.deps);
      if (this.stopped) this.cutFrom(this.deps);
    }
  }

  /** Runs it now, invalidated or not. */
  run(): void {
    if (this.stopped) return;
    unschedule(this);
    this.rerun(this);
  }

  /** Schedules it to run again at the next flush. */
  invalidate(reason?: unknown): void {
    if (this.stopped || this.invalidated) return;
    this.invalidated = true;
    this.reason = reason;
    schedule(this);
  }

  stop(reason?: unknown): void {
    if (this.stopped) return;
    this.stopped = true;
    this.reason = reason;
    unschedule(this);
    if (this.runNumber === 0) this.cutFrom(this.deps);
    const others = (liveCountByName.get(this.name) ?? 1) - 1;
    if (others > 0) liveCountByName.set(this.name, others);
    else liveCountByName.delete(this.name);
  }

  forget(): void {
    this.invalidated = false;
  }

  private cutFrom(edge: Link | undefined): void {
    let next = edge;
    while (next) next = unlink(next, this);
  }
}
