import type { CardItem, QueueItem } from "../../queue_items.ts";
import { WrappingCardProvider } from "./card_provider.ts";

/** Cards that were forgotten come back when all others are done, in the order in which they were. */
export class MoveToEndCardProvider extends WrappingCardProvider {
  readonly name = "move_to_end";

  addCardsToEndOfQueue(items: readonly CardItem[]): void {
    this.cards.push(...items);
  }

  popCard(): QueueItem | undefined {
    return this.nextCardProvider.popCard() ?? this.cards.shift();
  }

  peekNextCards(count: number): QueueItem[] {
    const next = this.nextCardProvider.peekNextCards(count);
    const isAll = next.length >= this.nextCardProvider.numRemainingCards();
    return isAll ? [...next, ...this.cards].slice(0, count) : next;
  }
}
