import { type CardItem, isCardItem, type QueueItem, type WithheldCardsItem } from "../../queue_items.ts";
import { type CardProvider, WrappingCardProvider } from "./card_provider.ts";

/**
 * Holds cards back for as long as a reason lasts. When all others are done, those come out whose reason has gone, and then a
 * slide that tells of the rest.
 */
export class WithholdingCardProvider extends WrappingCardProvider {
  /** The user has seen the slide and leaves the cards for later. More cards make it ask again. */
  isPostponed = false;
  /** The user wants them all the same. */
  isLifted = false;

  constructor(
    readonly name: string,
    readonly slide: WithheldCardsItem["QueueType"],
    nextCardProvider: CardProvider,
    readonly isWithheld: (item: CardItem) => boolean,
  ) {
    super(nextCardProvider);
  }

  /** Those that it has met so far. */
  get withheldCards(): readonly CardItem[] {
    return this.cards;
  }

  override addCards(items: readonly CardItem[]): void {
    if (items.length > 0) this.isPostponed = false;
    super.addCards(items);
  }

  popCard(): QueueItem | undefined {
    for (let item = this.nextCardProvider.popCard(); item; item = this.nextCardProvider.popCard()) {
      if (this.mayPass(item)) return item;
      this.cards.push(item as CardItem);
    }
    const [next] = this.whatComesLast(this.cards);
    if (isCardItem(next)) this.cards.splice(this.cards.indexOf(next), 1);
    return next;
  }

  peekNextCards(count: number): QueueItem[] {
    if (count <= 0) return [];
    const { cards, skippedCards } = this.nextCardProvider.peekNextCardsMatching(count, (item) => this.mayPass(item));
    // Nobody knows what follows a slide.
    if (cards.length === count || !cards.every(isCardItem)) return cards;
    return [...cards, ...this.whatComesLast([...this.cards, ...(skippedCards as CardItem[])])].slice(0, count);
  }

  /** Those that come out now that all others are done, in their order. */
  protected release(cards: readonly CardItem[]): CardItem[] {
    return cards.filter((item) => this.isLifted || !this.isWithheld(item));
  }

  private mayPass(item: QueueItem): boolean {
    return !isCardItem(item) || this.isLifted || !this.isWithheld(item);
  }

  private whatComesLast(cards: readonly CardItem[]): QueueItem[] {
    const released = this.release(cards);
    const numCards = cards.length - released.length;
    return numCards > 0 && !this.isPostponed ? [...released, { QueueType: this.slide, numCards }] : released;
  }
}
