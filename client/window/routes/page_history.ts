import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/** An address, and the tab in which it was opened. */
export interface Visit {
  path: string;
  tabId?: string;
  /** Where in the page the user was when a jump within it began. */
  place?: object;
}

interface Visits {
  visits: readonly Visit[];
  /** Where the window stands. */
  index: number;
}

const MAX_VISITS = 200;

/**
 * Where the window has been. The browser's own history stays empty: its gestures and keys would lead to addresses without
 * asking the page, and it cannot tell whether there is anything to go back to.
 */
export class PageHistory {
  private readonly state: ReactiveVar<Visits>;

  constructor(
    startPath: string,
    /** Called with what a later history can be given as `stored`. */
    private readonly save: (stored: string) => void = () => {},
    stored?: string | null,
  ) {
    this.state = new ReactiveVar(restore(startPath, stored), undefined, "pageHistory");
  }

  get current(): Visit {
    const { visits, index } = this.state.get();
    return visits[index];
  }

  /** Reactive. The addresses before and after the present one, the nearest first. */
  pathsAround(): { back: string[]; current: string; forward: string[] } {
    const { visits, index } = this.state.get();
    const paths = visits.map(({ path }) => path);
    return { back: paths.slice(0, index).toReversed(), current: paths[index]!, forward: paths.slice(index + 1) };
  }

  /** Reactive. */
  canStep(offset: -1 | 1): boolean {
    const { visits, index } = this.state.get();
    return visits[index + offset] !== undefined;
  }

  /** What was ahead is forgotten. Going where the window stands already adds nothing. */
  push(visit: Visit): void {
    const { visits, index } = this.state.getNonReactive();
    if (isSame(visits[index], visit)) return;
    const kept = [...visits.slice(0, index + 1), visit].slice(-MAX_VISITS);
    this.set({ visits: kept, index: kept.length - 1 });
  }

  /** A jump within the page: the way back leads to `place`. */
  pushWithin(place: object): void {
    const { visits, index } = this.state.getNonReactive();
    const kept = [...visits.slice(0, index), { ...visits[index], place }, visits[index]].slice(-MAX_VISITS);
    this.set({ visits: kept, index: kept.length - 1 });
  }

  /** Whether the step leads to another place of the same page. */
  isWithinPage(offset: -1 | 1): boolean {
    const { visits, index } = this.state.getNonReactive();
    return isSame(visits[index], visits[index + offset]);
  }

  replace(visit: Visit): void {
    const { visits, index } = this.state.getNonReactive();
    this.set({ visits: visits.with(index, visit), index });
  }

  step(offset: -1 | 1): void {
    const { visits, index } = this.state.getNonReactive();
    if (visits[index + offset]) this.set({ visits, index: index + offset });
  }

  /** For what no longer exists: going back must not lead there, nor from a page to itself where that stood between. */
  forget(isGone: (visit: Visit) => boolean): void {
    const { visits, index } = this.state.getNonReactive();
    const kept: Visit[] = [];
    let newIndex = 0;
    let isBehindGone = false;
    for (const [i, visit] of visits.entries()) {
      const isKept = i === index || !isGone(visit);
      const last = kept.at(-1);
      if (isKept && isBehindGone && last && isSame(last, visit)) kept.pop();
      isBehindGone = !isKept;
      if (!isKept) continue;
      kept.push(visit);
      if (i <= index) newIndex = kept.length - 1;
    }
    this.set({ visits: kept, index: newIndex });
  }

  private set(state: Visits): void {
    this.state.set(state);
    this.save(JSON.stringify(state));
  }
}

function isSame(one: Visit, other: Visit): boolean {
  return one.path === other.path && one.tabId === other.tabId;
}

/** A stored history counts only for a window that stands where it left off: after a reload, not after another start. */
function restore(startPath: string, stored: string | null | undefined): Visits {
  try {
    const state: Visits = JSON.parse(stored ?? "");
    if (state.visits[state.index].path === startPath) return state;
  } catch {
    // Nothing stored, or by another version.
  }
  return { visits: [{ path: startPath }], index: 0 };
}
