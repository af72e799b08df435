import { Computation, currentComputation, Dependency, liveComputations, nonreactive } from "./computation.ts";
import { afterFlush, flushQueue } from "./flush_queue.ts";

export { Computation, Dependency };

/**
 * Runs functions again when what they read has changed. All computations woken in one task run together after it, the
 * oldest first. One that fails is reported with its name and stays alive; the others and the writer see nothing of it.
 */
export const Tracker = {
  Dependency,

  /** True while a computation runs. Reads at other times need not record anything. */
  get active(): boolean {
    return currentComputation() !== undefined;
  },

  get currentComputation(): Computation | undefined {
    return currentComputation();
  },

  /** Runs `fn` now and again whenever a source that it read last time changes, until the computation is stopped. */
  autorun(fn: (computation: Computation) => void, name: string): Computation {
    const computation = new Computation(name, (self) => self.track(() => fn(self)));
    return firstRun(computation, () => computation.run());
  },

  /** Runs `read` now, and `react` (which is not reactive itself) after each change of what `read` has read. */
  runOnDepsChange(read: () => void, react: () => void, name: string): Computation {
    const computation = new Computation(name, (self) => {
      self.track(read);
      if (!self.stopped) nonreactive(react);
    });
    return firstRun(computation, () => computation.track(read));
  },

  runOnDepsChangeAndImmediately(read: () => void, react: () => void, name: string): Computation {
    const computation = Tracker.runOnDepsChange(read, react, name);
    nonreactive(react);
    return computation;
  },

  nonreactive,

  /** Runs everything that waits, now. Inside a computation it does nothing: the flush that is already due comes anyway. */
  flush(): void {
    if (!currentComputation()) flushQueue();
  },

  /** Runs `callback` once, when the next flush has finished. */
  afterFlush,

  liveComputations,
};

function firstRun(computation: Computation, run: () => void): Computation {
  try {
    run();
  } catch (error) {
    computation.stop("first run failed");
    throw error;
  }
  return computation;
}
