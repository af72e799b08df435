/**
 * The one rule for a day's goal. The simulated day of a plan, today's goal and the warning that an exam is behind all ask
 * here, so they never say different things.
 */

export interface DayGoalFigures {
  /** Cards that will have come due by the end of this day, of the next one and so on. Never beyond the day before the exam. */
  dueBy: readonly number[];
  /** Cards that will probably have been forgotten by then if nobody asks them. */
  staleBy: readonly number[];
  /** On how many of these days the user studies, each time with this one. All of them when not given. */
  studyDaysBy?: readonly number[];
  /** What can be practised now. With cards that could wait, it is more than what is due. */
  available?: number;
  /** In the last review before the exam: what is left of it. */
  finalPeriod?: { cardsLeft: number; daysLeft: number };
  min: number;
  max: number;
}

export interface DayGoal {
  /** Cards a day, not rounded, to be done with everything in time. */
  need: number;
  /** Why that many. */
  source: DayGoalSource;
  /** In how many days the cards that ask for it have to be done. */
  days: number;
  goal: number;
  isOutOfRange: boolean;
}

export type DayGoalSource = "due_cards" | "stale_cards" | "final_review";

/** Of the answers in the last review. Measured with simulated students, see `bench/exams/`. */
const SHARE_THAT_COMES_BACK = 0.2;

export function dayGoal({ dueBy, staleBy, studyDaysBy, available, finalPeriod, min, max }: DayGoalFigures): DayGoal {
  const studyDays = (index: number) => Math.max(1, studyDaysBy?.[index] ?? index + 1);
  const paces: Pick<DayGoal, "need" | "source" | "days">[] = [];
  const addPace = (cards: number, days: number, source: DayGoalSource) =>
    paces.push({ need: cards / days, source, days });
  if (dueBy.length > 0) addPace(dueBy.at(-1)!, studyDays(dueBy.length - 1), "due_cards");
  for (const [index, cards] of staleBy.entries()) addPace(cards, studyDays(index), "stale_cards");
  if (finalPeriod) {
    const { cardsLeft, daysLeft } = finalPeriod;
    // Room for what comes back before the exam: otherwise it would pile up on the last days.
    addPace(cardsLeft, Math.max(1, daysLeft - SHARE_THAT_COMES_BACK * (daysLeft - 1)), "final_review");
  }
  const none = { need: 0, source: "due_cards" as const, days: 1 };
  const pace = paces.reduce((most, each) => (each.need > most.need ? each : most), none);
  const inRange = Math.min(max, Math.max(min, Math.ceil(pace.need)));
  return { ...pace, goal: Math.min(available ?? dueBy[0] ?? 0, inRange), isOutOfRange: pace.need > max };
}

/** How many days ahead a day looks for what comes due, and how many for what goes stale. */
export const DUE_DAYS_AHEAD = 8;
export const STALE_DAYS_AHEAD = 7;

/**
 * Whatever goes stale before that day, counted from today, gets until it: otherwise the first day would ask for everything
 * that was left undone.
 */
export const STALE_GRACE_DAY = STALE_DAYS_AHEAD - 1;

/** As late as a card may be that was learnt a day or two ago: otherwise new cards would always wait behind the others. */
export const FIRST_ANSWER_GRACE_DAYS = 2;

/**
 * Cards that were never answered don't fade: they wait. They are begun evenly over the days, so that the last one has its
 * place too. Answers on which day the card of this index has its turn.
 */
export function firstAnswerDay(index: number, count: number, days: number): number {
  return Math.floor((index * Math.max(1, days)) / count);
}

/** How many of them have had their turn by the end of the day. */
export function firstAnswersBy(day: number, count: number, days: number): number {
  return day < 0 ? 0 : Math.min(count, Math.ceil(((day + 1) * count) / Math.max(1, days)));
}
