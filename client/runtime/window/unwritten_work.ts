/** What a window has on screen and not yet handed over for writing: strokes of a canvas, a recording. */
export interface UnwrittenWork {
  has(): boolean;
  /** Puts it away. Resolves when it is in the notes. */
  write(): Promise<void>;
  /** Why the window should stay all the same, as a question to the user: "A recording is running. Stop it?". Reactive. */
  question?(): string | undefined;
  /** The user lets it go. For what would hold up all that is still to be stored. */
  giveUp?(): void;
}

const works = new Set<UnwrittenWork>();

/** Asked before a window closes or loads anew. */
export const unwrittenWork = {
  /** Answers a function that takes it off the list. */
  add(work: UnwrittenWork): () => void {
    works.add(work);
    return () => void works.delete(work);
  },

  /** For work that ends by itself: a window that closes meanwhile waits for it. */
  during<T>(work: Promise<T>): Promise<T> {
    return work.finally(unwrittenWork.add({ has: () => true, write: async () => void (await work) }));
  },

  has: (): boolean => [...works].some((work) => work.has()),

  /**
   * All of it, and what comes of it: dropped files are looked at first, and then imported. One that fails does not keep the others from
   * the disk.
   */
  async write(): Promise<void> {
    const written = new Set<UnwrittenWork>();
    const failures: unknown[] = [];
    for (let next = [...works]; next.length > 0; next = [...works].filter((work) => !written.has(work))) {
      for (const work of next) written.add(work);
      const results = await Promise.allSettled(next.map(async (work) => work.has() && work.write()));
      failures.push(...results.flatMap((result) => (result.status === "rejected" ? [result.reason] : [])));
    }
    if (failures.length > 0) throw failures[0];
  },

  questions: (): string[] => [...works].flatMap((work) => work.question?.() ?? []),

  /** Once all questions are answered with leaving. */
  giveUp(): void {
    for (const work of works) if (work.question?.()) work.giveUp?.();
  },
};
