import { type CardItem, isCardItem, type PracticeBuriedItem, type QueueItem } from "../queue_items.ts";
import { type CardProvider, WrappingCardProvider } from "./card_provider.ts";

/**
 * Holds cards back whose answer another card has just shown: the other direction of the same note, its other clozes. They
 * come when all others are done and some time has passed, or when the user wants them nevertheless.
 */
export class BuriedCardProvider extends WrappingCardProvider {
  readonly name = "buried";
  /** What the user chose on the slide that asks. */
  practiceBuriedCards = false;

  constructor(
    nextCardProvider: CardProvider,
    /** When the answer of the card was last shown by another one, in milliseconds. Nothing when it was not lately. */
    private readonly latestSpoilerSeenAt: (item: CardItem) => number | undefined,
  ) {
    super(nextCardProvider);
  }

  popCard(): QueueItem | undefined {
    for (let item = this.nextCardProvider.popCard(); item; item = this.nextCardProvider.popCard()) {
      if (!this.isSpoiled(item)) return item;
      this.cards.push(item as CardItem);
    }
    const [next] = this.heldBack(this.cards);
    if (isCardItem(next)) this.cards.splice(this.cards.indexOf(next), 1);
    return next;
  }

  peekNextCards(count: number): QueueItem[] {
    if (count <= 0) return [];
    const isFree = (item: QueueItem) => !this.isSpoiled(item);
    const { cards, skippedCards, exhausted } = this.nextCardProvider.peekNextCardsMatching(count, isFree);
    if (cards.length === count || !exhausted) return cards;
    return [...cards, ...this.heldBack([...this.cards, ...skippedCards.filter(isCardItem)])].slice(0, count);
  }

  private isSpoiled(item: QueueItem): boolean {
    return isCardItem(item) && this.latestSpoilerSeenAt(item) !== undefined;
  }

  /** In the order in which they come back, those first that were given away the longest time ago. */
  private heldBack(cards: readonly CardItem[]): QueueItem[] {
    const seenAt = new Map(cards.map((item) => [item, this.latestSpoilerSeenAt(item) ?? 0]));
    const ordered = cards.toSorted((a, b) => seenAt.get(a)! - seenAt.get(b)!);
    if (this.practiceBuriedCards) return ordered;
    const free = ordered.filter((item) => !this.isSpoiled(item));
    const numBuriedCards = ordered.length - free.length;
    return numBuriedCards > 0 ? [...free, practiceBuriedSlide(numBuriedCards)] : free;
  }
}

const practiceBuriedSlide = (numBuriedCards: number): PracticeBuriedItem => ({
  QueueType: "PracticeBuried",
  id: "slide",
  numBuriedCards,
});
