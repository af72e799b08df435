import type { QueueController } from "./queue_controller.ts";
import type { QueuePorts } from "./queue_ports.ts";

type LoadedQueue = Pick<
  QueueController,
  "answers" | "forgetUsedCards" | "getUsedCardIds" | "loadCards" | "numWaitingCards" | "removeDoneCards"
>;

/** Fills a queue with cards, at first and whenever there may be others. */
export class QueueLoader {
  /** Nothing is known to be due before. */
  hasLoaded = false;
  /** There may be cards now that were not there when it loaded last. */
  isOutdated = false;
  private loading?: Promise<void>;

  constructor(
    private readonly queue: LoadedQueue,
    private readonly ports: Pick<QueuePorts, "load" | "waitUntilCardsAreMade">,
    private readonly isFixedCardSet = false,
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
    if (this.isFixedCardSet || !this.hasLoaded) return;
    await this.queue.answers.settled();
    this.queue.removeDoneCards();
    await this.loadItems();
  }

  private async load(): Promise<void> {
    const { isFixedCardSet, ports, queue } = this;
    await queue.answers.settled();
    this.isOutdated = false;
    let result = await ports.load(queue.getUsedCardIds());
    if (result.cards.length === 0 && queue.numWaitingCards() === 0) {
      // Answered cards may be due again by now, and notes of the last seconds have no cards yet.
      if (!isFixedCardSet) queue.forgetUsedCards();
      await ports.waitUntilCardsAreMade();
      result = await ports.load(queue.getUsedCardIds());
    }
    this.hasLoaded = true;
    queue.loadCards(result);
  }
}
