import type { Bookkeeping, StoredDocument } from "./document_fields.ts";
import type { RepetitionScore } from "./repetition_scores.ts";

export const CARD_COLLECTION_NAME = "cards";

/** The front of a Zib is shown, its back asked. */
export const FORWARD_CARD_TYPE = "f";
export const BACKWARD_CARD_TYPE = "b";
/** One of the two above, or the id of a cloze. */
export type CardType = string;

/** The stored keys of a card, apart from the bookkeeping of its collection. All times in milliseconds. */
export const CardFieldKeys = {
  ZIB_ID: "zibId",
  CARD_TYPE: "cardType",
  CREATED_AT: "createdAt",
  SINGLETON_KEY: "singletonKey",
  HISTORY: "h",
  TAKEN_BACK: "takenBack",
  MASTERY_LEVEL: "mastery",
  NEXT_TIME: "nextTime",
  NEXT_TIME_EXPLANATION: "nextTimeExplanation",
  STALE_TIME: "staleTime",
  ACTIVE_NEXT_TIME: "activeNextTime",
  TIMES_WRONG_IN_ROW: "timesWrongInRow",
  LAST_REPETITION_TIME: "lastRepetitionTime",
  DOESNT_REQUIRE_INTERNET_ACTIVE_NEXT_TIME: "offlineActiveNextTime",
  NO_LONGER_NEEDED: "noLongerNeeded",
  NOT_YET_LEARNED: "notYetLearned",
  LEARNT_FIRST_FOR_EXAM: "learntFirstForExam",
} as const;
/** When the history was last written. */
export const HISTORY_LAST_UPDATED_TIME = "h,u";

/** Fields that can be absent are cleared with null. */
export interface CardFields extends Bookkeeping {
  _id: string;
  owner: string;
  zibId: string;
  cardType: CardType;
  createdAt?: number;
  singletonKey?: string | null;
  /** Oldest first. */
  h?: RepetitionInteraction[];
  /** The times of answers that were taken out of the history: another device may still have them, and practise on. */
  takenBack?: number[];
  mastery?: MasteryLevelKind;
  nextTime: number;
  nextTimeExplanation?: NextTimeExplanation | null;
  staleTime?: number;
  /** The same as `nextTime` while the card is practised; absent while it is paused, disabled or no longer generated. */
  activeNextTime?: number | null;
  /** Absent in place of zero. */
  timesWrongInRow?: number | null;
  /** Absent after a reset. */
  lastRepetitionTime?: number | null;
  /** The same as `activeNextTime` when the card can be practised offline. */
  offlineActiveNextTime?: number | null;
  /** Its Zib no longer makes this card. It is kept for its history. */
  noLongerNeeded?: boolean;
  /** Made to be learnt first, and not learnt so far. */
  notYetLearned?: boolean;
  /** The exam deck whose plan made it so. Without that exam the card is new like any other. */
  learntFirstForExam?: string | null;
}

/** A card as it is stored. Records may carry keys that no table names; they are kept. */
export type CardDocument = StoredDocument & CardFields;

export const MasteryLevelKind = {
  New: "New",
  Acquiring: "Acquiring",
  Growing: "Growing",
  Solidifying: "Solidifying",
  Retaining: "Retaining",
  Stale: "Stale",
  NotYetLearned: "NotYetLearned",
} as const;
export type MasteryLevelKind = keyof typeof MasteryLevelKind;

/** One entry of a card's history. */
export interface RepetitionInteraction {
  date: number;
  score: RepetitionScore;
  /** When the user went back to it and graded it anew. Another device may still have the old grade. */
  regradedAt?: number;
  /** From showing the card to the answer. */
  responseTime?: number;
  revealTime?: number;
  /** When the card was due. */
  scheduled?: number;
  /** Why it was due then. */
  explanation?: NextTimeExplanation;
  isCram?: boolean;
  /** The deck that was practised. */
  subQueueId?: string;
  metadata?: Record<string, unknown>;
  schedulerMetadata?: unknown;
  /** By an import or a tool. */
  addedExternally?: boolean;
  forceNextRevealDate?: number;
  forceEase?: number;
  /** How each line of a multi-line card was answered. */
  subCardScores?: SubCardScore[];
  /** All lines of the card were asked, not only those that had been forgotten. */
  isFullMultiLineRep?: boolean;
  aiGradeOverride?: unknown;
  selectedMultiChoiceAnswer?: unknown;
  selectedMultiChoiceAnswers?: unknown[];
  /** What a plugin's scheduler keeps. On the newest entry only. */
  pluginData?: unknown;
}

export interface SubCardScore {
  zibId: string;
  score: RepetitionScore;
  responseTime?: number;
}

export const NextTimeExplanationType = {
  NormalRepetition: "normal",
  /** Moved into the last review before an exam. */
  RetrievabilityPeriodPreExam: "before_exam",
  /** Asked again soon, because it was not known well enough during that review. */
  NotGoodEnoughForExam: "not_good_enough",
  MoreMasteryPracticeInRetrievabilityPeriod: "more_practice_before_exam",
} as const;
export type NextTimeExplanationType = (typeof NextTimeExplanationType)[keyof typeof NextTimeExplanationType];

/** Why a card comes back when it does. */
export interface NextTimeExplanation {
  type: NextTimeExplanationType;
  text?: string;
  examId?: string;
  dateBeforeExamScheduler?: number;
  /** "main", or the Zib of the line whose own schedule decided. */
  multiLineDrivenBy?: string;
  multiLineTriggeredSubCardsRemain?: boolean;
}
