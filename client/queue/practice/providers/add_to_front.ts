/*
 * Keeps a list of its own ahead of the next provider: popping and peeking use it up before they
 * turn to the rest of the chain.
 */
import type { CardItem, QueueItem } from "../../queue_items.ts";
import { WrappingCardProvider } from "./card_provider.ts";

/** Takes cards back that were on screen already: they come next. */
export class AddToFrontCardProvider extends WrappingCardProvider {
  readonly name = "add_to_front";

  addCardsToFront(items: readonly CardItem[]): void {
    // The items keep their order: a, b put before c gives a, b, c.
    this.cards.unshift(...items);
  }

  takeCardsFromFront(isWanted: (item: CardItem) => boolean): CardItem[] {
    const taken = this.cards.filter(isWanted);
    this.cards = this.cards.filter((item) => !isWanted(item));
    return taken;
  }

  popCard(): QueueItem | undefined {
    return this.cards.shift() ?? this.nextCardProvider.popCard();
  }

  peekNextCards(count: number): QueueItem[] {
    const own = this.cards.slice(0, count);
    // With 2 own cards and a count of 5, the next provider is asked for 3.
    return [...own, ...this.nextCardProvider.peekNextCards(count - own.length)];
  }
}
