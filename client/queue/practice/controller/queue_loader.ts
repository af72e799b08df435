import type { QueueController } from "./queue_controller.ts";
import type { QueuePorts } from "./queue_ports.ts";

type LoadedQueue = Pick<
  QueueController,
  "answers" | "hasCard" | "loadCards" | "numRemainingCards" | "removeCardsThatAreDone"
>;

/** Fills a queue with cards, at first and whenever there may be others. */
export class QueueLoader {
  /** Finished loads. Nothing is known to be due before the first. */
  loadedCount = 0;
  /** There may be cards now that were not there when it loaded last. */
  isOutdated = false;
  /** The ids of the cards that the queue has had. Loading leaves them out. */
  private readonly usedCards = new Set<string>();
  /** Left out even when the others are let in again: a load full of them would never end. */
  private readonly goneCardIds = new Set<string>();
  private loading?: Promise<void>;

  constructor(
    private readonly queue: LoadedQueue,
    private readonly ports: Pick<QueuePorts, "isGone" | "load" | "waitUntilCardsAreMade">,
    private readonly isFixedCardSetQueue = false,
    private readonly onNoCardsToStart?: () => void,
  ) {}

  /** One at a time: whoever asks meanwhile gets the same load. */
  loadItems(): Promise<void> {
    this.loading ??= this.load().finally(() => {
      this.loading = undefined;
    });
    return this.loading;
  }

  /** After changes from outside: what others have answered goes, what is due now comes. */
  async refreshItems(): Promise<void> {
    if (this.isFixedCardSetQueue || this.loadedCount === 0) return;
    await this.queue.answers.settled();
    this.removeDoneCards();
    await this.loadItems();
  }

  /** Another window or device has answered them, or their time was changed. Without ids it looks at all cards. */
  removeDoneCards(cardIds?: ReadonlySet<string>): void {
    // They may come to be due again, when a change is undone.
    for (const { cardId } of this.queue.removeCardsThatAreDone(cardIds)) this.usedCards.delete(cardId);
  }

  /** A card was written, by whomever, and may be due now. The queue looks again when it has no others. */
  noteDueCard(cardId: string): void {
    if (this.isFixedCardSetQueue || this.queue.hasCard(cardId)) return;
    this.usedCards.delete(cardId);
    this.goneCardIds.delete(cardId);
    this.isOutdated = true;
  }

  private async load(): Promise<void> {
    const { goneCardIds, isFixedCardSetQueue, ports, queue, usedCards } = this;
    await queue.answers.settled();
    this.isOutdated = false;
    let result = await ports.load([...usedCards, ...goneCardIds]);
    if (result.cards.length === 0 && queue.numRemainingCards({ ignoreNonLoadedCards: true }) === 0) {
      // Answered cards may be due again by now, and notes of the last seconds have no cards yet.
      if (!isFixedCardSetQueue) usedCards.clear();
      await ports.waitUntilCardsAreMade();
      result = await ports.load([...usedCards, ...goneCardIds]);
      if (result.cards.length === 0) this.onNoCardsToStart?.();
    }
    this.loadedCount++;
    for (const item of queue.loadCards(result)) (ports.isGone(item) ? goneCardIds : usedCards).add(item.cardId);
  }
}
