import { type CardItem, type QueueItem, withoutItem } from "../../queue_items.ts";

/**
 * A link of the chain that a queue takes its items from. The last link holds the cards in some order; each one above holds
 * some back, puts others in front, or adds slides. Whatever is asked of the first link counts for the whole chain.
 */
export abstract class CardProvider {
  abstract readonly name: string;

  abstract addCards(items: readonly CardItem[]): void;
  /** Nothing when the chain is empty from here on. */
  abstract popCard(): QueueItem | undefined;
  /** What popping would give, in that order, at most `count`. */
  abstract peekNextCards(count: number): QueueItem[];
  /** Cards alone, also those that are held back. */
  abstract numRemainingCards(): number;
  abstract allCards(): CardItem[];
  abstract removeCard(item: QueueItem): void;

  /** Looks only as far ahead as it must. `exhausted` tells that everything that is left was looked at. */
  peekNextCardsMatching(
    count: number,
    isWanted: (item: QueueItem) => boolean,
  ): { cards: QueueItem[]; skippedCards: QueueItem[]; exhausted: boolean } {
    for (let window = count; ; window *= 2) {
      const seen = this.peekNextCards(window);
      const cards: QueueItem[] = [];
      const skippedCards: QueueItem[] = [];
      for (const item of seen) (isWanted(item) ? cards : skippedCards).push(item);
      const isMoreBehind = seen.length === window && window > 0;
      if (cards.length >= count || !isMoreBehind) {
        return { cards: cards.slice(0, count), skippedCards, exhausted: seen.length >= this.numRemainingCards() };
      }
    }
  }
}

/** Hands everything on. Those that extend it hold items of their own besides. */
export abstract class WrappingCardProvider extends CardProvider {
  protected cards: CardItem[] = [];

  constructor(protected readonly nextCardProvider: CardProvider) {
    super();
  }

  addCards(items: readonly CardItem[]): void {
    this.nextCardProvider.addCards(items);
  }

  numRemainingCards(): number {
    return this.cards.length + this.nextCardProvider.numRemainingCards();
  }

  allCards(): CardItem[] {
    return [...this.cards, ...this.nextCardProvider.allCards()];
  }

  removeCard(item: QueueItem): void {
    this.cards = withoutItem(this.cards, item);
    this.nextCardProvider.removeCard(item);
  }
}
