import type { QueueCardData, RecordedAnswer } from "#client/cards/answer_cards.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import type { LessonExtraCheck } from "./needs.ts";

/** What a queue hands out, one after the other: cards, and slides at which it waits for something. */
export type QueueItem = CardItem | SlideItem;

export interface CardItem extends QueueCardData {
  /** What the card is about: its documents and tags, and the notes that it names. Number ids, as in the next two. */
  clusterIds?: readonly number[];
  /** Notes that the card builds on. Where they are asked too, they come first. */
  dependencyIds?: readonly number[];
  /** The notes from the top down to that of the card. */
  placeInTree?: readonly number[];
  /** What the user did with it when it was last on screen. */
  extraBackData?: BackData;
  /** The lines that it has come back for in this run. */
  forgottenSubIds?: readonly string[];
  /** The user has seen it somewhere else before it came here. */
  isAnswerShown?: boolean;
  /** The user has gone back to it. */
  inLookbackMode?: boolean;
  /** Where it is asked among the other cards of its branch. */
  cluster?: CardCluster;
}

/** A line whose card and those of all lines below it are asked together, or a table with those of its cells. */
export interface ClusterBranch {
  root: ZibObject;
  /** Where it comes among the others. -1 for a card that is asked alone. */
  placeOf(card: Pick<CardItem, "cardType" | "q">): number;
  table?: ClusterTable;
}

/** As it was when practice came to it: nothing moves while its cells are asked. */
export interface ClusterTable {
  /** Those that are drawn. The tag stands for the names of the rows. */
  columns: readonly ZibObject[];
  tag: ZibObject;
  rows: readonly { row: ZibObject; cells: ReadonlyMap<string, ZibObject> }[];
  /** By the ids of the notes in its cells. Those in one cell have the same entry. */
  cellByZibId: ReadonlyMap<string, { row: number; columnId: string }>;
}

/** The cards of a branch that are asked on one slide, one after the other. Each gets an answer of its own. */
export interface CardCluster extends ClusterBranch {
  cards: readonly Pick<CardItem, "cardId" | "cardType" | "q">[];
  /** By card, as far as they were answered on this slide. The queue keeps it. */
  scores: Map<string, RepetitionScore>;
}

export interface BackData {
  score: RepetitionScore;
  /** Resolves to nothing when no answer was written: another one need not replace it. */
  answer?: Promise<RecordedAnswer | undefined>;
  /** The lines of the answer that were forgotten. */
  forgottenSubIds?: readonly string[];
  lookbackModeInfo?: LookbackModeInfo;
}

/** What a card needs to look again as the user left it. */
export interface LookbackModeInfo {
  /** One for each item of a list. */
  scores?: readonly Grade[];
  /** The lines that were asked, those that were marked, and whether as hard instead of forgotten. */
  askedSubIds?: readonly string[];
  wrongSubIds?: readonly string[];
  pressedHardOnce?: boolean;
  /** In the order in which they were shown. */
  optionIds?: readonly string[];
  selectedMultiChoiceAnswers?: readonly string[];
}

export type SlideItem =
  LoadingItem | WithheldCardsItem | SelectTopicItem | LeechItem | LessonCheckItem | PlainSlideItem;

/** Does its work and makes room for the next item. */
export interface LoadingItem {
  QueueType: "Loading";
  id: number;
  message: string;
  loadCards(): Promise<unknown>;
  /** It stays until the user tries again. */
  hasFailed?: boolean;
}

/** Only cards are left that are held back for one reason. */
export interface WithheldCardsItem {
  QueueType: "PracticeBuried" | "PrivateCards" | "OfflineCards" | "ExtraNewCards" | "ExtraStaleCards";
  numCards: number;
}

export interface SelectTopicItem {
  QueueType: "SelectTopic";
  topics: readonly (Topic & { zib: ZibObject })[];
}

/** The user keeps forgetting a card, and has just done so again. */
export interface LeechItem {
  QueueType: "Leech";
  card: CardItem;
}

/** The user has known the question of a lesson, and is asked it in another way. */
export interface LessonCheckItem {
  QueueType: "LessonCheck";
  /** The card that was known. */
  card: CardItem;
  check: LessonExtraCheck;
}

/** A document or concept, and how many of the cards that wait are about it. */
export interface Topic {
  clusterId: number;
  numCards: number;
}

export interface PlainSlideItem {
  QueueType:
    | "GoalReached"
    | "ExamWarnings"
    | "EndExamPractice"
    | "TransitionOutOfActive"
    | "SignUpToSaveProgress"
    | "GradingButtonsChoice";
}

export function isCardItem(item: QueueItem | undefined): item is CardItem {
  return item !== undefined && "cardId" in item;
}

export function isWithheldCardsItem(item: QueueItem | undefined): item is WithheldCardsItem {
  return item !== undefined && "numCards" in item;
}

/** As it was before it came on screen. */
export function unansweredItem(item: CardItem): CardItem {
  const { cluster: _, extraBackData: __, inLookbackMode: ___, isAnswerShown: ____, ...rest } = item;
  return rest;
}

/** Items are the same when their keys are. */
export function queueItemKey(item: QueueItem): string {
  if (isCardItem(item)) return item.cardId;
  return item.QueueType === "Loading" ? `Loading:${item.id}` : item.QueueType;
}

export function isSameItem(a: QueueItem | undefined, b: QueueItem | undefined): boolean {
  return a === b || (a !== undefined && b !== undefined && queueItemKey(a) === queueItemKey(b));
}

export function withoutItem<Item extends QueueItem>(items: readonly Item[], item: QueueItem): Item[] {
  return items.filter((other) => !isSameItem(other, item));
}
