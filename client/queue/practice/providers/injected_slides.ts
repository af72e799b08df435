/*
 * Two links wrap another provider and slip a slide of their own between the items it gives.
 * Popping changes their counter or flags and peeking leaves those as they are, but both go through
 * the same private check. That is how a peek shows what the next pop will give, as long as the
 * callbacks still answer the same.
 */
import type { QueueItem } from "../../queue_items.ts";
import { type CardProvider, WrappingCardProvider } from "./card_provider.ts";

const SIGN_UP_EVERY = 3;

/** Every third item asks to make an account, for as long as there is none. */
export class SignUpCardProvider extends WrappingCardProvider {
  readonly name = "sign_up";
  private cardsPracticed = 0;

  constructor(
    nextCardProvider: CardProvider,
    private readonly isWithoutAccount: () => boolean,
  ) {
    super(nextCardProvider);
  }

  popCard(): QueueItem | undefined {
    // The slide counts as a pop too, so two items come between slides: pops 3, 6 and 9 are turns.
    const isTurn = this.shouldShowSignUp(++this.cardsPracticed);
    return isTurn ? { QueueType: "SignUpToSaveProgress" } : this.nextCardProvider.popCard();
  }

  peekNextCards(count: number): QueueItem[] {
    if (count <= 0) return [];
    if (this.shouldShowSignUp(this.cardsPracticed + 1)) return [{ QueueType: "SignUpToSaveProgress" }];
    // Without an account the look ahead ends before the next slide: 2 items after 0 pops, 1 after
    // 1 pop. After 2 pops the line above has returned.
    const untilSlide = this.isWithoutAccount() ? SIGN_UP_EVERY - 1 - (this.cardsPracticed % SIGN_UP_EVERY) : count;
    return this.nextCardProvider.peekNextCards(Math.min(count, untilSlide));
  }

  private shouldShowSignUp(cardsPracticed: number): boolean {
    return cardsPracticed % SIGN_UP_EVERY === 0 && this.isWithoutAccount();
  }
}

/** Asks once, between two cards, whether the user wants two grades or four. */
export class GradingButtonsChoiceCardProvider extends WrappingCardProvider {
  readonly name = "grading_buttons_choice";
  private injected = false;
  private hasGivenItem = false;

  constructor(
    nextCardProvider: CardProvider,
    private readonly isTimeToAsk: () => boolean,
  ) {
    super(nextCardProvider);
  }

  popCard(): QueueItem | undefined {
    if (this.shouldInject()) {
      this.injected = true;
      return { QueueType: "GradingButtonsChoice" };
    }
    this.hasGivenItem = true;
    return this.nextCardProvider.popCard();
  }

  peekNextCards(count: number): QueueItem[] {
    if (count <= 0) return [];
    if (!this.shouldInject()) return this.nextCardProvider.peekNextCards(count);
    return [{ QueueType: "GradingButtonsChoice" }, ...this.nextCardProvider.peekNextCards(count - 1)];
  }

  private shouldInject(): boolean {
    // The question needs an item before it and a card after it.
    return !this.injected && this.hasGivenItem && this.numRemainingCards() > 0 && this.isTimeToAsk();
  }
}
