/**
 * Keeps the card id that was set last and the waits still pending. Setting an id resolves the
 * waits that list it to true, and a timeout resolves its wait to false. Either way the waiter
 * stops its timer and leaves the set.
 */
interface Waiter {
  cardIds: ReadonlySet<string>;
  resolve(isRendered: boolean): void;
}

/** Which card the page has drawn last, and who waits for one. */
export class RenderedNativeCard {
  private cardId: string | undefined;
  private readonly waiters = new Set<Waiter>();

  getRenderedNativeCardId(): string | undefined {
    return this.cardId;
  }

  setRenderedNativeCardId(cardId: string | undefined): void {
    this.cardId = cardId;
    if (!cardId) return;
    for (const waiter of [...this.waiters]) if (waiter.cardIds.has(cardId)) waiter.resolve(true);
  }

  /** Resolves to false when that takes too long. */
  waitForRenderedNativeCard(cardIds: readonly string[], timeoutMs?: number): Promise<boolean> {
    // The present id isn't looked at: only a later set counts, and without `timeoutMs` the promise
    // may stay pending for ever.
    return new Promise((resolve) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const waiter: Waiter = {
        cardIds: new Set(cardIds),
        resolve: (isRendered) => {
          clearTimeout(timer);
          this.waiters.delete(waiter);
          resolve(isRendered);
        },
      };
      this.waiters.add(waiter);
      if (timeoutMs !== undefined) timer = setTimeout(() => waiter.resolve(false), timeoutMs);
    });
  }

  async waitUntilNativeCardRendered(cardId: string): Promise<void> {
    // Compares first, since the wait would miss a card that is drawn already.
    if (cardId !== this.cardId) await this.waitForRenderedNativeCard([cardId]);
  }
}
