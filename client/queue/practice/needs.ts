import type { ComponentType } from "react";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { GradeName } from "#client/records/repetition_scores.ts";
import type { TutorCard } from "#client/ui/registries/tutor_card.ts";
import type { ThemeBackground } from "#client/ui/theme/background_themes.ts";
import { service } from "#libs/shared/service.ts";
import type { CardItem } from "../queue_items.ts";
import type { AiGradeOverride } from "./card/grade_override.ts";
import type { AiVerdict, TypedLine } from "./card/typed_answer.ts";
import type { NativeQueueShell } from "./native_queue/handoff.ts";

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
// Filled in client/queue/practice/tutor/speech_mock.ts
// Filled in client/queue/provide_queue.ts
export const spokenAnswers = service<{
  /** Reactive. */
  isOffered(): boolean;
  /**
   * Resolves when the user falls silent or the signal comes, to nothing when nothing was heard. `onWords` gets what was heard so
   * far; its end may still change.
   */
  listen(about: AboutNotes, signal: AbortSignal, onWords?: (text: string) => void): Promise<string | undefined>;
}>("spokenAnswers", { isOffered: () => false, listen: async () => undefined });

/** A chat about the card. Nobody has one without a server. */
// Filled in client/start/feature_places/agent_place.ts
export const tutorChat = service<{
  openChat?(): void;
  /** Goes on from what was said about something. */
  goOnFrom?(thingToExplain: string, explanation: string): void;
}>("tutorChat", {});

/** What cards were made of. */
// Filled in client/start/feature_places/card_places.ts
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

/** How the page of practice looks now. */
export interface CardCacheOptions {
  isBeautifulQueue: boolean;
  beautifulQueueBackgrounds: Record<"light" | "dark", ThemeBackground>;
  beautifulQueueFourGradeOptions: boolean;
}

export interface NativeQueueCardCacheInfo extends CardCacheOptions {
  cardId: string;
  /** Whole documents. */
  frontHTML: string;
  backHTML: string;
  /** When the card would come back after each answer. */
  timeLabels: Record<"early" | Lowercase<GradeName>, string>;
  /** Of a deck's own cards. */
  deckId?: string;
}

/** On a phone the program around the page has a queue of its own. */
// Filled in client/pages/phone/start_phone.ts
export const nativeQueue = service<{
  /** Cards to show before the page is there. */
  keepNextCards?(cards: readonly NativeQueueCardCacheInfo[]): Promise<void>;
  /** From where the page takes over. */
  shell?: NativeQueueShell;
}>("nativeQueue", {});
