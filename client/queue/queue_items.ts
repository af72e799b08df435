import type { QueueCardData, RecordedAnswer } from "#client/cards/practice.ts";
import type { RepetitionScore } from "#client/records/repetition_scores.ts";

/** What a queue hands out, one after the other: cards, and slides at which it waits for something. */
export type QueueItem = CardItem | SlideItem;

export interface CardItem extends QueueCardData {
  /** What the card is about: its documents and tags, and the notes that it names. */
  clusterIds?: readonly string[];
  /** Notes that the card names. Where they are asked too, they come first. */
  dependencyIds?: readonly string[];
  /** What the user did with it when it was last on screen. */
  extraBackData?: BackData;
  /** The user has gone back to it. */
  inLookbackMode?: boolean;
}

export interface BackData {
  score: RepetitionScore;
  /** Nothing when no answer was written: another one need not replace it. */
  answer?: Promise<RecordedAnswer | undefined>;
  /** The lines of the card that were marked as forgotten. */
  wrongLineIds?: readonly string[];
}

export type SlideItem = LoadingItem | PracticeBuriedItem | GoalReachedItem;

/** Does its work and makes room for the next item. */
export interface LoadingItem {
  QueueType: "Loading";
  id: string;
  message: string;
  loadCards(): Promise<unknown>;
  /** It stays until the user tries again. */
  hasFailed?: boolean;
}

/** Only cards are left whose answer another one has just shown. */
export interface PracticeBuriedItem {
  QueueType: "PracticeBuried";
  id: string;
  numBuriedCards: number;
}

/** Enough for today, with cards left for who wants more. */
export interface GoalReachedItem {
  QueueType: "GoalReached";
  id: string;
}

export function isCardItem(item: QueueItem | undefined): item is CardItem {
  return item !== undefined && "cardId" in item;
}

/** Items are the same when their keys are. */
export function queueItemKey(item: QueueItem): string {
  return isCardItem(item) ? item.cardId : `${item.QueueType}:${item.id}`;
}

export function isSameItem(a: QueueItem | undefined, b: QueueItem | undefined): boolean {
  return a === b || (a !== undefined && b !== undefined && queueItemKey(a) === queueItemKey(b));
}

export function withoutItem<Item extends QueueItem>(items: readonly Item[], item: QueueItem): Item[] {
  return items.filter((other) => !isSameItem(other, item));
}
