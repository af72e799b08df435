import type { CardItem, QueueItem } from "../../queue_items.ts";
import { WrappingCardProvider } from "./card_provider.ts";

/** Cards that were forgotten come back when all others are done, or so many of them, in the order in which they were. */
export class MoveToEndCardProvider extends WrappingCardProvider {
  readonly name = "move_to_end";

  private numBefore = Number.POSITIVE_INFINITY;

  addCardsToEndOfQueue(items: readonly CardItem[]): void {
    this.cards.push(...items);
  }

  /** Those that wait here now don't wait for more than that many others. */
  comeAfter(count: number): void {
    this.numBefore = count;
  }

  popCard(): QueueItem | undefined {
    const next = this.numBefore > 0 ? this.nextCardProvider.popCard() : undefined;
    if (next) this.numBefore--;
    const item = next ?? this.cards.shift();
    if (this.cards.length === 0) this.numBefore = Number.POSITIVE_INFINITY;
    return item ?? this.nextCardProvider.popCard();
  }

  peekNextCards(count: number): QueueItem[] {
    const { cards, nextCardProvider, numBefore } = this;
    const next = nextCardProvider.peekNextCards(count);
    if (cards.length > 0 && next.length > numBefore) {
      return [...next.slice(0, numBefore), ...cards, ...next.slice(numBefore)].slice(0, count);
    }
    const isAll = next.length >= nextCardProvider.numRemainingCards();
    return isAll ? [...next, ...cards].slice(0, count) : next;
  }
}
