/*
 * Turns the cards of an exam and its stored plan into weeks and days of learning.
 * `computeLearningProjectSchedule` gathers the stored data and passes it to `scheduleLearning`,
 * which reads nothing but its argument. There the end and the study days are settled first, then
 * the weeks take cards one after another from a single queue, and at last each week is split into
 * its days. The order matters: what a week takes is gone for the weeks after it.
 */
import { parseDayText, startOfDay } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { toWeekdayKey, type WeekdayKey } from "#client/records/weekdays.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { getLearningPlan } from "./plan_record.ts";
import { getLearningProjectCards, type LearningProjectCard } from "./project_cards.ts";
import { getStudyDays, splitEvenly, spreadCardsOverWeeks } from "./spreading.ts";
import { earlier, getDefaultLearningEnd, getToday, getWeekEnd, getWeekId, getWeeksBetween, later } from "./weeks.ts";

export interface WeeklyScheduleEntry {
  /** Monday, and the last moment of Sunday. */
  weekStartDate: Date;
  weekEndDate: Date;
  /** What was learnt in the week, then what is to be. */
  cards: LearningProjectCard[];
  /** What the plan says, and what there is when that is more. */
  configuredCardsGoal: number;
  cardsGoal: number;
  learnedCards: number;
  remainingCards: number;
  studyDays: Date[];
  /** Not rounded. */
  dailyCardsGoal: number;
}

/**
 * Holds just cards that are still to be learnt; those already learnt appear in the week alone.
 */
export interface DailyScheduleEntry {
  date: Date;
  cards: LearningProjectCard[];
  cardsGoal: number;
}

/** Which of the cards that are still to be learnt come when. Worked out from the plan whenever it is asked for. */
export interface LearningProjectSchedule {
  learningDays: Date[];
  dailySchedule: DailyScheduleEntry[];
  weeklySchedule: WeeklyScheduleEntry[];
  currentWeek?: WeeklyScheduleEntry;
  todaySchedule?: DailyScheduleEntry;
  isTodayStudyDay: boolean;
  todayCardsGoal: number;
  /** Nothing without an exam. */
  finishLearningDate?: Date;
  /**
   * Plain averages of what is left over the study days and the weeks that are not over. They do
   * not follow the plan.
   */
  cardsPerDay: number;
  cardsPerWeek: number;
  totalUnlearnedCards: number;
}

export interface LearningProject {
  config: Partial<Pick<ExamConfig, "learningPlan" | "learningStartDate" | "learningEndDate">>;
  examDate: Date;
  /**
   * Learned cards belong here too, with their `learnedOn`, because they count against the goal of
   * their week.
   */
  cards: readonly LearningProjectCard[];
  dayKeys: readonly WeekdayKey[];
  today: Date;
}

export async function computeLearningProjectSchedule(
  project: ZibObject,
  { allCards, daysToCompute }: { allCards?: readonly LearningProjectCard[]; daysToCompute?: "today" } = {},
): Promise<LearningProjectSchedule> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: project.owner });
  const examDate = project.getExamDate();
  if (!examDate) return emptySchedule;
  const config = project.getExamConfig() ?? {};
  const cards = allCards ?? (await getLearningProjectCards(project, { includeLearnedCards: true }));
  const schedule = scheduleLearning({
    config,
    examDate,
    cards,
    dayKeys: getStudyDayKeys(project),
    today: getToday(project.owner),
  });
  // The whole schedule has been worked out by now. Just the two lists of days are narrowed; weeks
  // and totals still cover the full time.
  if (daysToCompute !== "today") return schedule;
  const isToday = (date: Date) => date.getTime() === getToday(project.owner).getTime();
  return {
    ...schedule,
    learningDays: schedule.learningDays.filter(isToday),
    dailySchedule: schedule.dailySchedule.filter(({ date }) => isToday(date)),
  };
}

/**
 * The same object is handed out whenever there is no exam date, so callers must not change its
 * lists.
 */
const emptySchedule: LearningProjectSchedule = {
  learningDays: [],
  dailySchedule: [],
  weeklySchedule: [],
  isTodayStudyDay: false,
  todayCardsGoal: 0,
  cardsPerDay: 0,
  cardsPerWeek: 0,
  totalUnlearnedCards: 0,
};

/** Those of the exam, else those of the course that it is. None when every day counts. */
export function getStudyDayKeys(project: ZibObject): readonly WeekdayKey[] {
  const chosen = project.getExamConfig()?.prioritizedStudyDays ?? [];
  if (chosen.length > 0) return chosen;
  const ofCourse = project.getPowerupProperty(BuiltInPowerupCode.Class, PowerupSlotCodes.Class.LearningDays);
  // Parts that give no weekday are dropped. With no keys left, `getStudyDays` takes all days.
  return (ofCourse ?? "").split(",").flatMap((day) => toWeekdayKey(day) ?? []);
}

export function scheduleLearning(project: LearningProject): LearningProjectSchedule {
  const { cards, config, dayKeys, today } = project;
  const end = effectiveEnd(project);
  const start = parseDayText(config.learningStartDate) ?? today;
  const remaining = cards.filter((card) => !card.isLearned);
  const learningDays = getStudyDays(start, end, dayKeys, today);
  const plan =
    getLearningPlan(config)?.cardsPerWeek ?? spreadCardsOverWeeks(remaining.length, start, end, { days: learningDays });
  // Weeks planned with zero cards are passed over, so they cannot pull the start of the schedule
  // back.
  const firstPlanned = Object.keys(plan)
    .filter((week) => plan[week]! > 0)
    .sort()[0];
  // Weeks that the plan names after the end get nothing: the exam may have been moved forward.
  const weeks = getWeeksBetween(earlier(start, parseDayText(firstPlanned) ?? start), later(end, today));

  const learnedByWeek = groupByWeek(cards);
  // A copy, since the weeks use the queue up while the length of `remaining` is needed again
  // below. Cards are handed out in the order in which they came.
  const queue = [...remaining];
  const weeklySchedule = weeks.map((weekStartDate, index) => {
    const weekEndDate = getWeekEnd(weekStartDate);
    const id = getWeekId(weekStartDate);
    const learned = learnedByWeek.get(id) ?? [];
    const configuredCardsGoal = Math.max(0, Math.round(plan[id] ?? 0));
    // Cards learnt in the week are taken off its goal: with 10 planned and 4 learnt it asks for 6
    // more. A week that is over asks for none, so what was missed there stays in the queue.
    const wanted = weekEndDate < today ? 0 : Math.max(0, configuredCardsGoal - learned.length);
    // The last week takes the rest, whatever its plan says, so that no card drops out. With 5
    // planned and 8 left it gets 8, and `cardsGoal` rises accordingly.
    const toLearn = queue.splice(0, index === weeks.length - 1 ? queue.length : wanted);
    // Study days begin today at the earliest, so in the current week the daily goal is shared
    // among the days that are left.
    const studyDays = learningDays.filter((day) => day >= weekStartDate && day <= weekEndDate);
    const inWeek = [...learned, ...toLearn];
    return {
      weekStartDate,
      weekEndDate,
      cards: inWeek,
      configuredCardsGoal,
      cardsGoal: Math.max(configuredCardsGoal, inWeek.length),
      learnedCards: learned.length,
      remainingCards: toLearn.length,
      studyDays,
      dailyCardsGoal: studyDays.length > 0 ? toLearn.length / studyDays.length : 0,
    };
  });
  const dailySchedule = weeklySchedule.flatMap(splitIntoDays);
  const isToday = (date: Date) => date.getTime() === today.getTime();
  // Missing when the schedule begins in a later week; the goal for today is then 0.
  const currentWeek = weeklySchedule.find((week) => getWeekId(week.weekStartDate) === getWeekId(today));
  const isTodayStudyDay = learningDays.some(isToday);
  // The goal for today is rounded up: 7 cards over 3 days give 3. The entry in `dailySchedule` is
  // rounded differently and gives 2 for the same day.
  const daysLeft = currentWeek?.studyDays.filter((day) => day >= today).length ?? 0;
  const weeksLeft = weeklySchedule.filter((week) => week.weekEndDate >= today).length;
  return {
    learningDays,
    dailySchedule,
    weeklySchedule,
    currentWeek,
    todaySchedule: dailySchedule.find(({ date }) => isToday(date)),
    isTodayStudyDay,
    todayCardsGoal: currentWeek && isTodayStudyDay ? Math.ceil(currentWeek.remainingCards / Math.max(1, daysLeft)) : 0,
    finishLearningDate: end,
    cardsPerDay: remaining.length / Math.max(1, learningDays.length),
    cardsPerWeek: remaining.length / Math.max(1, weeksLeft),
    totalUnlearnedCards: remaining.length,
  };
}

/** An end that has passed, or that the exam has overtaken, gives way to the usual one. */
function effectiveEnd({ config, examDate, today }: LearningProject): Date {
  const usual = getDefaultLearningEnd(examDate, today);
  const configured = parseDayText(config.learningEndDate) ?? usual;
  // The day of the exam itself is too late: for an exam on the 20th, the 19th is the last end that
  // is accepted.
  const isUsable = today <= configured && configured < startOfDay(examDate);
  return isUsable ? configured : later(usual, today);
}

/**
 * Learned cards without a date are left out, and they are not in the queue either. Keying by card
 * id makes a card that occurs twice in a week count once.
 */
function groupByWeek(cards: readonly LearningProjectCard[]): Map<string, LearningProjectCard[]> {
  const byWeek = new Map<string, Map<string, LearningProjectCard>>();
  for (const card of cards) {
    if (!card.isLearned || card.learnedOn === undefined) continue;
    const week = getWeekId(card.learnedOn);
    byWeek.set(week, (byWeek.get(week) ?? new Map()).set(card.cardId, card));
  }
  return new Map([...byWeek].map(([week, byId]) => [week, [...byId.values()]]));
}

/**
 * Relies on the learned cards coming first in `cards`. `slice` makes a copy, so taking cards out
 * for the days leaves the week's own list whole. 5 cards over 3 days become 2, 1 and 2. A week
 * without study days gives no entries, though it keeps its cards.
 */
function splitIntoDays({ cards, learnedCards, studyDays }: WeeklyScheduleEntry): DailyScheduleEntry[] {
  const toLearn = cards.slice(learnedCards);
  return splitEvenly(toLearn.length, studyDays.length).map((count, index) => {
    return { date: studyDays[index]!, cards: toLearn.splice(0, count), cardsGoal: count };
  });
}
