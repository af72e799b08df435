export interface TutorialFeedback {
  tutorial: string;
  feedback: string;
  /** In milliseconds. */
  timestamp?: number;
  /** An id. */
  user: string;
}

/** By tutorial, in the order in which they come first. The newest feedback stands first, that without a time last. */
export function groupFeedback(entries: readonly TutorialFeedback[]): [tutorial: string, TutorialFeedback[]][] {
  const newestFirst = entries.toSorted((a, b) => (b.timestamp ?? 0) - (a.timestamp ?? 0));
  const tutorials = [...new Set(entries.map(({ tutorial }) => tutorial))];
  return tutorials.map((tutorial) => [tutorial, newestFirst.filter((entry) => entry.tutorial === tutorial)]);
}
