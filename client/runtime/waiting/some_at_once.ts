/** Lets at most so many jobs run at a time, whoever brings them. The others wait for their turn. */
export class Semaphore {
  private readonly queue: (() => void)[] = [];

  constructor(private free: number) {}

  async run<T>(work: () => Promise<T>): Promise<T> {
    if (this.free > 0) this.free--;
    else await new Promise<void>((resolve) => this.queue.push(resolve));
    try {
      return await work();
    } finally {
      const next = this.queue.shift();
      if (next) next();
      else this.free++;
    }
  }
}

/**
 * Runs it for each item, for at most `count` at a time, and answers the results in the order of the items. After a failure it
 * begins with none any more, and fails when all have ended that were under way.
 */
export async function someAtOnce<T, R>(count: number, items: readonly T[], run: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = [];
  const rest = inTurn(items);
  const runNext = async () => {
    // All take from the same items. Who leaves the loop by a failure ends it for the others too.
    for (const [index, item] of rest) results[index] = await run(item);
  };
  const ends = await Promise.allSettled(Array.from({ length: count }, runNext));
  for (const end of ends) if (end.status === "rejected") throw end.reason;
  return results;
}

function* inTurn<T>(items: readonly T[]): Generator<[number, T]> {
  yield* items.entries();
}
