import type { Answer, RecordedAnswer } from "#client/cards/practice.ts";
import type { CardItem } from "../queue_items.ts";

/** What a queue needs of the world around it. */
export interface QueuePorts {
  /** The cards to practise next, without those that the queue has had. */
  load(ignoredCardIds: readonly string[]): Promise<LoadResult>;
  /** Resolves when notes that were just written have their cards. */
  waitUntilCardsAreMade(): Promise<void>;
  /** All that is shown with the card is in memory. True at the latest when `prepareToShow` has resolved. */
  isReadyToShow(item: CardItem): boolean;
  prepareToShow(items: readonly CardItem[]): Promise<void>;
  /** The note was removed, or no longer asks this. */
  isGone(item: CardItem): boolean;
  isStillDue(item: CardItem): boolean;
  /** Resolves to nothing where answers are not recorded. Rejects when the answer could not be written. */
  writeAnswer(item: CardItem, answer: Answer): Promise<RecordedAnswer | undefined>;
  cardIsShown(item: CardItem): void;
  answerWasNotSaved(error: unknown): void;
  loadingHasFailed(error: unknown): void;
}

export interface LoadResult {
  cards: CardItem[];
  /** Due cards beyond these. */
  extraExternalCardsToFetch: number;
}
