/*
 * Works out whether an exam asks for more cards a day than its range allows, and finds the
 * likeliest cause to tell the user. The estimate of the daily goal decides whether there is a
 * warning at all. Only then are cards, their histories and the goal records read, turned into
 * symptoms and reduced to one cause by a fixed ranking. The functions at the end turn that cause
 * into translated text.
 */
import { addDays } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { getWeekdayKey, type WeekdayKey } from "#client/records/weekdays.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import {
  pickDailyGoalRecordsByDateBucket,
  satisfiedExamIdsByDateBucket,
  sumScopeCountsByDateBucket,
} from "../goals/daily_goal_record.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { getDateBucket } from "../learning_days.ts";
import { getToday } from "../learning_plan/weeks.ts";
import type { BehindCause, BehindWarning } from "./exam_warnings.ts";
import { estimateExamDailyGoal } from "./todays_exam_goal.ts";

/** Nothing while the exam's daily goal stays within its range. */
export async function computeExamBehindWarning(deck: ZibObject): Promise<BehindWarning | null> {
  const graph = await deck.getTinyGraphAsync();
  const config = deck.getExamConfigOrThrow();
  // When `firstConfiguredAt` is missing, its 0 lets every new card pass the date check below, so
  // all of them count as added.
  const { dailyGoalRangeMax, dailyGoalRangeMin, firstConfiguredAt = 0, prioritizedStudyDays } = config;
  const goal = estimateExamDailyGoal(deck, graph);
  if (!goal.isOutOfRange) return null;
  const cards = await deck.allCardsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true });
  // Those that were there from the start have only been put off.
  const added = cards.filter(
    (card) => card.isNew() && !card.isNotYetLearned() && (card.createdAt ?? 0) >= firstConfiguredAt,
  );
  // The same estimate once more, told how many cards were added. If this one is in range, the
  // added cards alone explain the excess.
  const withoutAddedCards = estimateExamDailyGoal(deck, graph, added.length);
  const histories = cards.map((card) => card.history);
  const owner = deck.owner;
  const missed = findMissedStudyDays({
    examId: deck._id,
    studyDays: prioritizedStudyDays,
    today: getToday(owner),
    goals: pickDailyGoalRecordsByDateBucket(goalSettings.dailyGoalNested.getNestedDict({ owner })),
    practiced: sumScopeCountsByDateBucket(goalSettings.practicedByScopeNested.getNestedDict({ owner })),
    satisfied: satisfiedExamIdsByDateBucket(goalSettings.examGoalSatisfiedNested.getNestedDict({ owner })),
  });
  // A heavy day has at least twice the range's maximum: 60 cards when that is 30. The pace is
  // rounded up, so 31.2 cards a day are shown as 32.
  return {
    type: "behind_on_schedule",
    examId: deck._id,
    examName: deck.getExamName(),
    rootCause: causeOf({
      isInRangeWithoutNewCards: !withoutAddedCards.isOutOfRange,
      missedStudyDays: missed.length,
      isAfterHeavyDay: mostCardsOnOneDay(histories, currentTimeMs(), owner) >= 2 * dailyGoalRangeMax,
      isForgottenOften: hasHighForgetRate(histories, currentTimeMs()),
    }),
    neededPerDay: Math.ceil(goal.neededPerDay),
    catchUpDays: goal.goalPeriodDays,
    dailyGoalRangeMin,
    dailyGoalRangeMax,
  };
}

interface Symptoms {
  isInRangeWithoutNewCards: boolean;
  missedStudyDays: number;
  isAfterHeavyDay: boolean;
  isForgottenOften: boolean;
}

/**
 * The order is the ranking. Three missed days and a heavy day give "behind", while one missed day
 * and a heavy day give "card_spike". With no symptom at all it is "behind" again, so there is
 * always a cause.
 */
export function causeOf(symptoms: Symptoms): BehindCause {
  if (symptoms.isInRangeWithoutNewCards) return "new_cards";
  if (symptoms.missedStudyDays >= 2) return "behind";
  if (symptoms.isAfterHeavyDay) return "card_spike";
  return symptoms.isForgottenOften ? "high_forget_rate" : "behind";
}

const RECENT_STUDY_DAYS = 5;
/**
 * Ends the search when no day matches `studyDays`, since `looked` would then never reach five.
 */
const MOST_DAYS_BACK = 10_000;

export interface PracticedDays {
  examId: string;
  studyDays: readonly WeekdayKey[];
  today: Date;
  /** All by date bucket. */
  goals: ReadonlyMap<string, { examGoalsByExamId?: Record<string, number> }>;
  practiced: ReadonlyMap<string, Record<string, number>>;
  satisfied: ReadonlyMap<string, ReadonlySet<string>>;
}

/** Of the last five study days, those on which the exam's part of the goal was not reached. The newest first. */
export function findMissedStudyDays({
  examId,
  goals,
  practiced,
  satisfied,
  studyDays,
  today,
}: PracticedDays): string[] {
  const goalOn = (bucket: string) => goals.get(bucket)?.examGoalsByExamId?.[examId] ?? 0;
  // A bucket is a `toDateString` text. Parsed again, it gives local midnight, which can be
  // compared with the days below.
  const daysWithGoal = [...goals.keys()].filter((bucket) => goalOn(bucket) > 0).map((bucket) => new Date(bucket));
  // Without any goal this is Infinity, so that no day without a record counts as missed.
  const firstGoalDay = Math.min(...daysWithGoal.map(Number));
  const missed: string[] = [];
  let looked = 0;
  for (let back = 1; back <= MOST_DAYS_BACK && looked < RECENT_STUDY_DAYS; back++) {
    const day = addDays(today, -back);
    // An empty choice of weekdays makes every day a study day.
    if (studyDays.length > 0 && !studyDays.includes(getWeekdayKey(day))) continue;
    // Counted before the checks below, so a day whose goal was reached uses up one of the five as
    // well.
    looked++;
    const bucket = day.toDateString();
    if (satisfied.get(bucket)?.has(examId)) continue;
    const done = practiced.get(bucket)?.[examId] ?? 0;
    // A goal of 7.2 asks for 8 cards, so 7 are a miss. A record without a part for this exam has
    // goal 0 and can't be missed. A day without any record is missed only from the first goal day
    // on, and only if nothing was done.
    const isMissed = goals.has(bucket) ? done < Math.ceil(goalOn(bucket)) : day.getTime() >= firstGoalDay && done === 0;
    if (isMissed) missed.push(bucket);
  }
  return missed;
}

const RECENT_MS = 14 * ONE_DAY_MS;
const FEWEST_ANSWERS = 20;
const HIGH_FORGET_RATE = 0.2;

/** On a recent day before today. A card that was practised again since still counts on each of its days. */
export function mostCardsOnOneDay(
  histories: readonly (readonly RepetitionInteraction[])[],
  now: number,
  owner?: string,
): number {
  const countByDay = new Map<string, number>();
  const today = getDateBucket(now, owner);
  for (const history of histories) {
    const answers = history.filter(({ date, score }) => date >= now - RECENT_MS && isGradeScore(score));
    // The set counts a card once a day, however often it was answered on it.
    for (const day of new Set(answers.map(({ date }) => getDateBucket(date, owner)))) {
      if (day !== today) countByDay.set(day, (countByDay.get(day) ?? 0) + 1);
    }
  }
  // The 0 is the answer when there are no days: `Math.max` of nothing would be -Infinity.
  return Math.max(0, ...countByDay.values());
}

/**
 * Fewer than 20 answers prove nothing, whatever their share. Of exactly 20, four forgotten ones
 * are enough. Answers from before a card's last reset are left out here, unlike in
 * `mostCardsOnOneDay`.
 */
export function hasHighForgetRate(histories: readonly (readonly RepetitionInteraction[])[], now: number): boolean {
  const since = now - RECENT_MS;
  const recent = histories.flatMap((history) =>
    historySinceLastReset(history).filter(({ date, score }) => date >= since && isGradeScore(score)),
  );
  const forgotten = recent.filter(({ score }) => score === RepetitionScore.AGAIN).length;
  return recent.length >= FEWEST_ANSWERS && forgotten >= HIGH_FORGET_RATE * recent.length;
}

const reasons: Record<BehindCause, string> = {
  new_cards: "New cards were added to this exam, so the workload grew.",
  card_spike: "A recent heavy practice day pushed many reviews onto the coming days.",
  high_forget_rate: "Many recent reviews were forgotten, so cards are coming back sooner than planned.",
  behind: "Recent practice days were missed, so due cards piled up.",
};

/**
 * A cause that is not in the table gets the text for "behind".
 */
export const examWarningReasonCopy = (cause: BehindCause): string => translate(reasons[cause] ?? reasons.behind);

/**
 * The reason is translated on its own first and then put into the translated sentence.
 */
export function examWarningReviewCopy(cause: BehindCause): string {
  return translate("{{reason}} Review personalized catch-up and daily goal options to get back on track.", {
    reason: examWarningReasonCopy(cause),
  });
}
