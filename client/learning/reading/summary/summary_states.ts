import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { TutorConversation } from "../../lessons/tutor/conversation/tutor_conversation.ts";
import type { WayOn } from "./after_reading.tsx";
import type { AnswersByQuestion, GuidedAnswer, GuidedQuestion } from "./questions/guided_questions.ts";

/* What a summary on screen says to the views around it: the right sidebar with the questions, and the bar at the top. */

export interface SummaryTutor {
  summaryId: string;
  source: ZibObject;
  /** Nothing while they are being written. */
  inputQuestions?: readonly GuidedQuestion[];
  /** Where they could not be written. */
  onAskAgain?(): void;
  storedAnswersByQuestion: AnswersByQuestion;
  onAnswerSubmitted(question: GuidedQuestion, answer: GuidedAnswer): void;
  onExplainRequested(question: GuidedQuestion, answer: GuidedAnswer): void;
  /** For whoever has answered all of them. */
  wayOn: WayOn;
}

/** The conversation beside a summary, for accounts that have one. */
export const tutorBesideSummary = new ReactiveVar<TutorConversation | undefined>(
  undefined,
  Object.is,
  "tutorBesideSummary",
);

/** Of the sections that were shown, by source and slug. */
export const titlesOfSummaries = new ReactiveMap<string, string>("titlesOfSummaries");

/** Nothing while no summary has questions. */
export const learnSummaryTutorSidebarState = new ReactiveVar<SummaryTutor | null>(
  null,
  Object.is,
  "learn_summary_tutor_sidebar_state",
);

export interface SummaryHeader {
  paneId: string;
  /** Nothing while the notes stand beside it already. */
  onOpenNotes?(): void;
  /** Nothing for a source that is no PDF. */
  onReadPDF?(): void;
}

export const learnSummaryHeaderState = new ReactiveVar<SummaryHeader | null>(
  null,
  Object.is,
  "learn_summary_header_state",
);

/** A page that closes leaves the header of another one alone. */
export function clearLearnSummaryHeader(paneId: string): void {
  if (learnSummaryHeaderState.getNonReactive()?.paneId === paneId) learnSummaryHeaderState.set(null);
}

/** Likewise the questions. */
export function clearLearnSummaryTutor(summaryId: string): void {
  if (learnSummaryTutorSidebarState.getNonReactive()?.summaryId === summaryId) learnSummaryTutorSidebarState.set(null);
}
