import type { CardItem } from "../../queue_items.ts";
import type { CardProvider } from "./card_provider.ts";
import { WithholdingCardProvider } from "./withholding.ts";

export interface BuryRules {
  /** When the answer of the card was last shown by another one, in milliseconds. Nothing when it was not lately. */
  latestSpoilerSeenAt(item: CardItem): number | undefined;
  /** There is no later for such a card. */
  isForExamTomorrow(item: CardItem): boolean;
}

/**
 * Holds cards back whose answer another card has just shown: the other direction of the same note, its other clozes. They
 * come when all others are done and some time has passed, or when the user wants them nevertheless.
 */
export class BuriedCardProvider extends WithholdingCardProvider {
  /** What the user chose on the slide that asks. */
  practiceBuriedCards = false;

  constructor(
    nextCardProvider: CardProvider,
    private readonly rules: BuryRules,
  ) {
    super("buried", "PracticeBuried", nextCardProvider, (item) => rules.latestSpoilerSeenAt(item) !== undefined);
  }

  /** Those first that were given away the longest time ago. */
  protected override release(cards: readonly CardItem[]): CardItem[] {
    const { isForExamTomorrow, latestSpoilerSeenAt } = this.rules;
    return cards
      .map((item) => ({ item, seenAt: latestSpoilerSeenAt(item) }))
      .filter(({ item, seenAt }) => this.practiceBuriedCards || seenAt === undefined || isForExamTomorrow(item))
      .sort((one, other) => (one.seenAt ?? 0) - (other.seenAt ?? 0))
      .map(({ item }) => item);
  }
}
