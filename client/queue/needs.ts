import type { ComponentType } from "react";
import type { ExamWarningType } from "#client/cards/exams/exam_warnings.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** Where the window is. */
// Filled in client/start/routes/flashcard_routes.ts
export const currentRoute = service<{
  path(): string;
  /** Where the user was before practice, and comes to at its end. Reactive. */
  placeBehindPractice(): "home" | "document" | "other";
}>("currentRoute", { path: () => "", placeBehindPractice: () => "other" });

/** Asks for a tag, and gives it to these notes. */
// Filled in client/start/page_services.ts
export const tagChooser = service<{ showSetTagPopup(zibIds: readonly string[]): void }>("tagChooser");

/** Plugins hear what a queue shows. */
// Filled in client/start/feature_places/plugin_places.ts
export const queueEvents = service<{
  emit(event: "QueueLoadCard" | "QueueCompleteCard" | "QueueExit", payload: { cardId?: string; score?: number }): void;
}>("queueEvents", { emit() {} });

/** Whoever practises without an account is asked to make one, where there is a backend to make it on. */
// Filled in client/pages/account/start_account.ts
export const signUp = service<{ isOffered(): boolean; open(source: string): void }>("signUp", {
  isOffered: () => false,
  open() {},
});

/** A question with options. */
export interface LessonExtraCheck {
  question: string;
  options: readonly string[];
  correctIndex: number;
  explanation?: string;
}

/** What lessons know of the cards that they have left. */
// Filled in client/window/screen/flashcard_actions.tsx
export const lessonChecks = service<{
  /** The question of the card, asked in another way. */
  find?(question: ZibObject): Promise<LessonExtraCheck | undefined>;
}>("lessonChecks", {});

/** Keeps the plans for exams in step with what was practised. */
// Filled in client/start/feature_places/exam_screens.ts
export const examProgress = service<{
  checkIfBehindOnExams(): void;
  removeExamDateFromDecksIfItHasPassed(): void;
}>("examProgress", { checkIfBehindOnExams() {}, removeExamDateFromDecksIfItHasPassed() {} });

export type FlashcardHomeTab = "HOME" | "CARDS" | "STATISTICS" | "EXAMS_AND_GOALS";

export interface FlashcardsHomeProps {
  tab: FlashcardHomeTab;
  scrollTo?: string;
  navigateBackToDocumentID?: string;
}

/** Screens around practice that other features bring. The address of one that is missing leads to the queue. */
// Filled in client/queue/provide_queue.ts
// Filled in client/start/feature_places/exam_screens.ts
// Filled in client/start/feature_places/quiz_place.ts
export const flashcardScreens = service<{
  FlashcardsHome?: ComponentType<FlashcardsHomeProps>;
  LearnMCQPage?: ComponentType<{ deckId: string; cardIds?: readonly string[] }>;
  /** What needs attention in the exams of a folder, or in all of them. Nothing shows while all is well. */
  StudyWarnings?: ComponentType<{ folder?: ZibObject; types?: readonly ExamWarningType[]; onSkipForNow?(): void }>;
  /** The plan of an exam, day by day. */
  ExamChart?: ComponentType<{ deck: ZibObject }>;
  /** Sets the date of an exam, or shows its plan. Without a deck the user chooses one. */
  openExamSetup?(deck?: ZibObject): void;
  /** Asks first. */
  deleteDeck?(deck: ZibObject): void;
  /** Makes room for a new term. It is given the folders that are practised. */
  openSemesterPrioritiesPopup?(folders: readonly ZibObject[]): void;
}>("flashcardScreens", {});
