import { isUpcomingExamDeck } from "#client/cards/decks/exam_decks.ts";
import { getVisibleExamWarningsOfType } from "#client/cards/exams/exam_warnings.ts";
import {
  getExamGoalsByExamIdForToday,
  getExamIdsLeftForToday,
  getPracticedByScopeForTodayIncludingPending,
  markExamGoalSatisfied,
} from "#client/cards/goals/daily_goal.ts";
import { getDateBucket, getDaysFromToday, getEndOfDay, getNextDayStart } from "#client/cards/learning_days.ts";
import { maybeRecordStreakCredit } from "#client/cards/streaks/streak_credit.ts";
import { isExamDoneForToday } from "#client/cards/todays_cards.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { flashcardScreens } from "../../needs.ts";
import type { CardItem } from "../../queue_items.ts";
import { queueSettings } from "../../queue_settings.ts";

export function isForExamTomorrow({ examDeck }: CardItem): boolean {
  const examDate = examDeck?.getExamDate();
  return !!examDate && getDaysFromToday(examDate) <= 1;
}

export interface CardsOfExam {
  exam: ZibObject;
  count: number;
}

/** The first of the exams, but for the one practised here and those left for today, that still needs cards today. */
export async function findExamLeftForToday(
  exams: readonly ZibObject[],
  knowledgeBaseId: string,
  practisedExamId?: string,
): Promise<CardsOfExam | undefined> {
  const goals = Tracker.nonreactive(() => getExamGoalsByExamIdForToday(knowledgeBaseId));
  const practised = Tracker.nonreactive(() => getPracticedByScopeForTodayIncludingPending(knowledgeBaseId));
  const passed = [practisedExamId, ...Tracker.nonreactive(() => getExamIdsLeftForToday(knowledgeBaseId))];
  for (const exam of exams) {
    if (passed.includes(exam._id) || isExamDoneForToday(exam)) continue;
    const wanted = Math.ceil(goals[exam._id] ?? 0) - (practised[exam._id] ?? 0);
    const count = wanted > 0 ? Math.min(wanted, await exam.allCramItemsCount()) : 0;
    if (count > 0) return { exam, count };
  }
  return undefined;
}

/** On the eve of an exam its cards of the next day can be practised early: they would come too late. */
export async function findCardsToPractiseBeforeExam(exams: readonly ZibObject[]): Promise<CardsOfExam | undefined> {
  for (const exam of exams) {
    if (!isUpcomingExamDeck(exam) || getDaysFromToday(exam.getExamDate()!) > 1) continue;
    const count = await exam.allCramItemsCount({ queueCutoffDate: endOfNextDay() });
    if (count > 0) return { exam, count };
  }
  return undefined;
}

export const endOfNextDay = (): number => getEndOfDay(getNextDayStart()).getTime();

/** Those that change what is practised today. */
export const typesOfExamWarnings = ["behind_on_schedule", "learn_new_content"] as const;

/** Reactive. */
export const countExamWarnings = (knowledgeBaseId: string): number =>
  typesOfExamWarnings.reduce((sum, type) => sum + getVisibleExamWarningsOfType(type, knowledgeBaseId).length, 0);

/** Whoever has no time for them is not asked again on the same day. */
export function isTimeForExamWarnings(knowledgeBaseId: string): boolean {
  return Tracker.nonreactive(
    () =>
      !!flashcardScreens().StudyWarnings &&
      queueSettings.examWarningsSkippedOn.get() !== getDateBucket() &&
      countExamWarnings(knowledgeBaseId) > 0,
  );
}

/** An exam has had its part of the day when all that is left of it should not be asked today. */
export async function markExamsDoneWhenOnlyBuriedCardsLeft(
  buriedCards: readonly CardItem[],
  knowledgeBaseId: string,
): Promise<void> {
  const ofExams = buriedCards.filter((item) => item.examDeck && !isForExamTomorrow(item));
  const doneIds: string[] = [];
  for (const examDeck of new Set(ofExams.map((item) => item.examDeck!))) {
    const goal = getExamGoalsByExamIdForToday(knowledgeBaseId)[examDeck._id] ?? 0;
    if (goal <= 0 || isExamDoneForToday(examDeck)) continue;
    const numBuried = ofExams.filter((item) => item.examDeck === examDeck).length;
    if ((await examDeck.allCramItemsCount()) <= numBuried) doneIds.push(examDeck._id);
  }
  if (doneIds.length === 0) return;
  await writeGuarantee("markExamGoalsSatisfiedByBuriedCards", { pauseUndoRedo: true }, async () => {
    for (const examId of doneIds) await markExamGoalSatisfied(examId, "buried", knowledgeBaseId);
  });
  await maybeRecordStreakCredit(knowledgeBaseId);
}
