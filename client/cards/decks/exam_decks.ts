/*
 * Picks out a knowledge base's exam decks, orders them by date and boils one down to the figures
 * that scheduling takes. Both list functions start from the decks that the graph marks as exams
 * and differ in their filter. Days are counted for the deck's owner, so an exam is still upcoming
 * on its own day.
 */
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { atNextDayStartHour, getDaysFromToday } from "../learning_days.ts";
import type { ExamOfCard } from "../scheduling/schedule_request.ts";

/** An exam that is prepared for, today or later. */
export function isUpcomingExamDeck(deck: ZibObject): boolean {
  const examDate = deck.getExamDate();
  const isExam = deck.getDeckStatus() === DeckStatus.UpcomingExam;
  return isExam && !!examDate && !!deck.getExamConfig() && getDaysFromToday(examDate, undefined, deck.owner) >= 0;
}

/**
 * Not the opposite of `isUpcomingExamDeck`: a deck with a later date but no configuration is
 * neither. Without a date the answer is false.
 */
export function isExamDatePassed(deck: ZibObject): boolean {
  const examDate = deck.getExamDate();
  return !!examDate && getDaysFromToday(examDate, undefined, deck.owner) < 0;
}

/** The earliest exam first. */
export async function getUpcomingExamDecks(knowledgeBaseId = currentKnowledgeBaseId()): Promise<ZibObject[]> {
  return byExamDate((await decksMarkedAsExams(knowledgeBaseId)).filter(isUpcomingExamDeck));
}

/** The earliest first. All have a date. */
export function byExamDate(exams: readonly ZibObject[]): ZibObject[] {
  // A deck without a date would throw here, so callers filter first.
  const timeOf = (deck: ZibObject) => deck.getExamDate()!.getTime();
  // `toSorted` leaves the given array as it was, and exams with the same date keep their order.
  return exams.toSorted((one, other) => timeOf(one) - timeOf(other));
}

export async function getDecksWithPassedExamDate(knowledgeBaseId = currentKnowledgeBaseId()): Promise<ZibObject[]> {
  return (await decksMarkedAsExams(knowledgeBaseId)).filter(isExamDatePassed);
}

/** What scheduling has to know of the exam. Nothing for a deck without one. */
export function examOfCards(deck: ZibObject): ExamOfCard | undefined {
  const exam = deck.getDeckExamData();
  // Exam data without a configuration counts as no exam too. Below, moments become milliseconds
  // and missing card counts become 0.
  if (!exam?.examConfig) return undefined;
  return {
    _id: deck._id,
    retrievabilityPeriodStartDate: exam.retrievabilityPeriodStartDate.getTime(),
    alreadyScheduledCardsForRetreivabilityPeriod: deck.cards_scheduled_for_retrievability_period ?? 0,
    examDate: atNextDayStartHour(exam.examDate, deck.owner).getTime(),
    dayStartsAt: getNextDayStartsAtHour(deck.owner),
    totalCards: deck.active_cards_in_deck ?? 0,
    examConfig: exam.examConfig,
  };
}

async function decksMarkedAsExams(knowledgeBaseId: string): Promise<ZibObject[]> {
  return (await getTinyGraphAsync(knowledgeBaseId)).getDecksMarkedAsExamsAsync();
}
