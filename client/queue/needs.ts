import type { ComponentType } from "react";
import type { ExamWarningType } from "#client/cards/exams/exam_warnings.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { TutorCard } from "#client/ui/registries/tutor_card.ts";
import { service } from "#libs/shared/service.ts";
import type { NativeQueueCardCacheInfo } from "./card_cache/cached_card.ts";
import type { AiGradeOverride } from "./practice/card/grade_override.ts";
import type { AiVerdict, TypedLine } from "./practice/card/typed_answer.ts";
import type { NativeQueueShell } from "./practice/native_queue/handoff.ts";
import type { CardItem } from "./queue_items.ts";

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

/** A typed answer to be judged, with what tells how it is meant. */
export interface AnswerToGrade {
  item: CardItem;
  line: TypedLine;
  /** Of a list that is asked item by item: the others, one a line. */
  previousListItemResponses: string;
  followingListItemResponses: string;
  /** What the user has just said against an earlier verdict. */
  pendingOverride?: AiGradeOverride;
}

/** Judges typed answers that differ from the right one. */
// Filled in client/queue/provide_ai_grading.ts
export const answerGrader = service<{
  /** Never for private notes. */
  isOffered(zib: ZibObject): boolean;
  grade(answer: AnswerToGrade, onVerdict: (verdict: AiVerdict) => void, signal: AbortSignal): Promise<void>;
}>("answerGrader", { isOffered: () => false, async grade() {} });

/** Writes down what the user says. On a computer a server does. */
// Filled in client/queue/provide_queue.ts
// Filled in client/queue/practice/tutor/speech_mock.ts
export const spokenAnswers = service<{
  /** Reactive. */
  isOffered(): boolean;
  /**
   * Resolves when the user falls silent or the signal comes, to nothing when nothing was heard. `onWords` gets what was heard so
   * far; its end may still change.
   */
  listen(signal: AbortSignal, onWords?: (text: string) => void): Promise<string | undefined>;
}>("spokenAnswers", { isOffered: () => false, listen: async () => undefined });

/** A chat about the card. Nobody has one without a server. */
// Filled in client/start/feature_places/agent_place.ts
export const tutorChat = service<{
  openChat?(): void;
  /** Goes on from what was said about something. */
  goOnFrom?(thingToExplain: string, explanation: string): void;
}>("tutorChat", {});

/** What cards were made of. */
// Filled in client/start/feature_places/reader_panes.ts
export const cardOrigins = service<{
  /** Opens it at the sentence that the card comes from. */
  show(card: ZibObject): Promise<void>;
}>("cardOrigins", { async show() {} });

/** An AI that accompanies practice. Private notes are kept from it. */
// Filled in client/start/feature_places/tutor_places.ts
export const queueTutor = service<{
  /** The bar. It shows nothing where there is no tutor. */
  Footer?: ComponentType;
  /** Through a bar of its own. Reactive. */
  takesTypedAnswers(zib: ZibObject): boolean;
  /** Of several queues the one that published last counts. Nothing takes back what the same owner has published. */
  publish(owner: object, card: TutorCard | undefined): void;
  /** The same for what stands in place of a card. */
  publishSlide(id: string, text: string | undefined): void;
  /** Reactive. */
  canListen(zib: ZibObject): boolean;
  answerByVoice(item: CardItem): void;
  playSound(sound: "correct" | "wrong"): void;
}>("queueTutor", {
  takesTypedAnswers: () => false,
  publish() {},
  publishSlide() {},
  canListen: () => false,
  answerByVoice() {},
  playSound() {},
});

/** A question with options. */
export interface LessonExtraCheck {
  question: string;
  options: readonly string[];
  correctIndex: number;
  explanation?: string;
}

/** What lessons know of the cards that they have left. */
// Filled in client/window/routes/flashcard_actions.tsx
export const lessonChecks = service<{
  /** The question of the card, asked in another way. */
  find?(question: ZibObject): Promise<LessonExtraCheck | undefined>;
}>("lessonChecks", {});

/** On a phone the program around the page has a queue of its own. */
// Filled in client/pages/phone/start_phone.ts
export const nativeQueue = service<{
  /** Cards to show before the page is there. */
  keepNextCards?(cards: readonly NativeQueueCardCacheInfo[]): Promise<void>;
  /** From where the page takes over. */
  shell?: NativeQueueShell;
}>("nativeQueue", {});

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
// Filled in client/start/feature_places/exam_screens.ts
// Filled in client/start/feature_places/quiz_place.ts
// Filled in client/queue/provide_queue.ts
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
