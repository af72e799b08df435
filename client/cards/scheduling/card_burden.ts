import { NextTimeExplanationType, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { Card } from "../card/card_object.ts";
import { getDateBucket } from "../learning_days.ts";
import { nextSpacingDateForSchedulerSync } from "./next_date.ts";
import type { NextSpacingDateArgs } from "./schedule_request.ts";

/** How much there will be to practise. Days are named by their date buckets; one without practice has no entry. */
export interface CardBurden {
  totalCardsPerDay: Record<string, number>;
  totalInteractions: number;
  numCards: number;
}

export interface CardBurdenOptions {
  /** What is overdue counts for today, not for the day on which it came due. */
  pushStartDatesAfterToday?: boolean;
}

const { GOOD } = RepetitionScore;
/** For a scheduler that is set so that cards never leave. */
const MOST_ANSWERS_A_DAY = 50;

/** Plays through a user who recalls every card when it comes due. The cards stay as they are. */
export async function computeCardBurden(
  scheduler: SchedulerConfig,
  cards: readonly Pick<Card, "history" | "nextTime">[],
  end: Date,
  args: NextSpacingDateArgs,
  owner: string,
  { pushStartDatesAfterToday }: CardBurdenOptions = {},
): Promise<CardBurden> {
  const burden: CardBurden = { totalCardsPerDay: {}, totalInteractions: 0, numCards: cards.length };
  const earliest = pushStartDatesAfterToday ? currentTimeMs() : 0;
  // The last review of an exam fills day by day, as it does with real answers.
  const exams = args.examsThisCardIsIn.flatMap((exam) => (exam ? [{ ...exam }] : []));
  const simulatedArgs = { ...args, examsThisCardIsIn: exams };
  const slices = new TimeSlices();
  for (const card of cards) {
    const history: RepetitionInteraction[] = [...card.history];
    const lines = new Set(history.flatMap((entry) => entry.subCardScores?.map(({ zibId }) => zibId) ?? []));
    const subCardScores = [...lines].map((zibId) => ({ zibId, score: GOOD }));
    const answersByDay = new Map<string, number>();
    for (let scheduled = card.nextTime, date = Math.max(scheduled, earliest); date <= end.getTime(); ) {
      const day = getDateBucket(date, owner);
      const answers = (answersByDay.get(day) ?? 0) + 1;
      if (answers > MOST_ANSWERS_A_DAY) break;
      answersByDay.set(day, answers);
      burden.totalCardsPerDay[day] = (burden.totalCardsPerDay[day] ?? 0) + 1;
      burden.totalInteractions++;
      history.push({ date, scheduled, score: GOOD, subCardScores, isFullMultiLineRep: true });
      const { explanation, nextDate } = nextSpacingDateForSchedulerSync({ scheduler, history, args: simulatedArgs });
      const isPlaced = explanation?.type === NextTimeExplanationType.RetrievabilityPeriodPreExam;
      const exam = isPlaced && exams.find(({ _id }) => _id === explanation.examId);
      if (exam) exam.alreadyScheduledCardsForRetreivabilityPeriod++;
      scheduled = nextDate;
      date = Math.max(nextDate, date);
    }
    await slices.pause();
  }
  return burden;
}
