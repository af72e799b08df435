/*
 * Two leaf providers hold the waiting cards in one array whose front is popped first. The order is
 * settled when cards are added, so peeking and popping read the same array and agree.
 */
import { type CardItem, type QueueItem, withoutItem } from "../../queue_items.ts";
import { CardProvider } from "./card_provider.ts";

/** Keeps the order in which the cards came. */
export class InOrderCardProvider extends CardProvider {
  /**
   * Typed as string, since the literal type would not let the subclass override it.
   */
  readonly name: string = "in_order";
  protected cards: CardItem[] = [];

  addCards(items: readonly CardItem[]): void {
    this.cards = this.cards.concat(items);
  }

  popCard(): QueueItem | undefined {
    return this.cards.shift();
  }

  peekNextCards(count: number): QueueItem[] {
    return this.cards.slice(0, count);
  }

  numRemainingCards(): number {
    return this.cards.length;
  }

  allCards(): CardItem[] {
    return [...this.cards];
  }

  removeCard(item: QueueItem): void {
    this.cards = withoutItem(this.cards, item);
  }
}

/** Each card can come to stand anywhere among those that wait. */
export class RandomCardProvider extends InOrderCardProvider {
  override readonly name = "random";

  constructor(private readonly random: () => number = Math.random) {
    super();
  }

  override addCards(items: readonly CardItem[]): void {
    // Any gap can be drawn, both ends included: with 3 cards waiting, 0.5 gives floor(0.5 * 4) =
    // 2.
    for (const item of items) this.cards.splice(Math.floor(this.random() * (this.cards.length + 1)), 0, item);
  }
}
