import type { ComponentType, ReactNode } from "react";
import type { ContentWish } from "#client/cards/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** Files and their sections, from which cards are still to be learnt. The set-up of an exam asks for them where they are. */
// Filled in client/start/feature_places/exam_screens.ts
export const learningContent = service<{
  /** Puts files into the deck, and answers them. What can't be read is told to the user. */
  upload?(deck: ZibObject, files: readonly File[]): Promise<readonly ZibObject[]>;
  /** What there is in the deck, or in these documents, with a way to put it on the exam's plan. It writes nothing. */
  ContentList?: ComponentType<{
    deck: ZibObject;
    documentIds: readonly string[];
    wishes: readonly ContentWish[];
    onWish(wish: ContentWish): void;
  }>;
  /** In their order: one may change what the next finds. */
  writeWishes?(wishes: readonly ContentWish[]): Promise<void>;
}>("learningContent", {});

/** How far an exam has come today with the cards that were learnt before. */
export interface ReviewsOfToday {
  /** Of its part of the day. */
  remaining: number;
  studied: number;
  due: number;
  /** All that could be practised for it. */
  available: number;
}

// Filled in client/start/feature_places/exam_screens.ts
export const examPageTools = service<{
  /** Its lines, where an exam on some documents has a page in their place. */
  openAsDocument(exam: ZibObject): void;
  /** Hands on what was counted. */
  ExamToday?: ComponentType<{ exam: ZibObject; children(reviews: ReviewsOfToday): ReactNode }>;
  /** Cards and sections that are to be learnt, piece by piece. */
  StudyList?: ComponentType<{ exam: ZibObject }>;
  /** Asks whoever could have reminders on a phone, and has none. */
  offerReminders?(): void;
  /** The exam has got a plan, perhaps with another date: what its course puts on it may be something else now. */
  saved?(exam: ZibObject): Promise<void>;
  /** The next new cards of the exam's plan. */
  learnNewCards(exam: ZibObject, count: number): Promise<void>;
}>("examPageTools", { openAsDocument() {}, async learnNewCards() {} });

/** A part of today's goal: an exam, the decks that are studied, or all others. */
export interface PartOfGoal {
  scopeKey: string;
  label: string;
  target: number;
  studied: number;
}

// Filled in client/start/feature_places/exam_screens.ts
export const todaysGoal = service<{
  /** Answers a function that is reactive. */
  loadParts(): Promise<(knowledgeBaseId: string) => readonly PartOfGoal[]>;
}>("todaysGoalOfExams", { loadParts: async () => () => [] });
