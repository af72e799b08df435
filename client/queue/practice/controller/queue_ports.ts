import type { Answer, RecordedAnswer } from "#client/cards/answer_cards.ts";
import type { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { DayLimits } from "#client/storage/tinygraph/queries/queue.ts";
import type { BackData, CardItem, ClusterBranch, QueueItem } from "../../queue_items.ts";

/** What a queue needs of the world around it. */
export interface QueuePorts {
  /** The cards to practise next, without those that the queue has had. */
  load(idsToIgnore: readonly string[]): Promise<LoadResult>;
  /** Resolves when notes that were just written have their cards. */
  waitUntilCardsAreMade(): Promise<void>;
  /** All that is shown with the card is in memory. True at the latest when `prepareToShow` has resolved. */
  isReadyToShow(item: CardItem): boolean;
  prepareToShow(items: readonly CardItem[]): Promise<void>;
  /** Nothing for a card that is asked alone. For those that are ready to be shown. */
  clusterAround(item: CardItem): ClusterBranch | undefined;
  /** The note was removed, or no longer asks this. */
  isGone(item: CardItem): boolean;
  isStillDue(item: CardItem): boolean;
  /** Resolves to nothing where answers are not recorded. Rejects when the answer could not be written. */
  writeAnswer(item: CardItem, answer: Answer): Promise<RecordedAnswer | undefined>;
  /** The user wants so many cards beyond the day's limit, or none: then no load brings more of them today. */
  answerAboutExtraCards?(sort: keyof DayLimits, count: number): void;
  answerWasNotSaved(error: unknown): void;
  loadingHasFailed(error: unknown): void;
}

export interface LoadResult {
  cards: CardItem[];
  /** Due cards beyond these. */
  extraExternalCardsToFetch: number;
  /** Another load may bring cards that are not counted. */
  mayHaveMore?: boolean;
  /** The status of the decks whose turn it is. */
  cardPhase?: DeckActiveStatus;
  /** Cards beyond the day's limits, about which the user is asked when all others are done. */
  extraCards?: DayLimits;
}

/** Watches a queue. One that fails keeps neither the queue nor the others from going on. */
export interface QueueControllerPlugin {
  onCurrentCardChanged?(item: QueueItem | undefined): unknown;
  /** The user has answered or skipped the card. Told before the next one is chosen. */
  onLeaveCard?(left: LeftCard): unknown;
}

export interface LeftCard {
  currentCard: CardItem;
  extraBackData: BackData;
  /** False for a card that the user had gone back to, and left as it was. */
  countAsPracticedCard: boolean;
  /** It is asked again in this run. */
  isMovedToBack: boolean;
}
