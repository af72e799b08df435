import { dequal } from "dequal";
import { addDays, daysBetween, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import type { WeekdayKey } from "#client/records/weekdays.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { type ContentWish, contentToCome } from "../needs.ts";
import { type CardsPerWeek, getLearningPlan, makeLearningPlan } from "./plan_record.ts";
import { getLearningProjectCards, type LearningProjectCard } from "./project_cards.ts";
import { getStudyDayKeys } from "./schedule.ts";
import {
  countLearnedCardsByWeek,
  getDailyLearningGoal,
  getStudyDays,
  shareOut,
  spreadCardsOverWeeks,
  subtractLearnedCards,
  sum,
} from "./spreading.ts";
import { getDaysBetween, getDefaultLearningEnd, getToday, getWeekId, later } from "./weeks.ts";

/**
 * The set-up of an exam stores how many cards the user wants to learn in each week. The plan is made from that, with what was
 * learnt so far and with the cards that are still to be added.
 */

/** The configuration as it is stored, without defaults. Beside the plan it keeps what the plan was made from. */
type StoredConfig = Partial<
  Pick<
    ExamConfig,
    | "version"
    | "learningPlan"
    | "learningStartDate"
    | "learningEndDate"
    | "learningCardUnitsPerWeek"
    | "newAmountAddedDaily"
  >
> & {
  learningCardUnitsPerWeekAtKessaro1_28_54Upgrade?: CardsPerWeek;
  newCardsPerWeekAtKessaro1_28_54Upgrade?: number;
  dailyNumberOfLearningProjectSectionsInNeedToLearnGoal?: number;
};
type LearnedCard = Pick<LearningProjectCard, "isLearned" | "learnedOn">;

const { Deck } = BuiltInPowerupCode;
const { ExamConfig: ConfigSlot, ExamSchedulerDate } = PowerupSlotCodes.Deck;

/** Makes the plan when there is none, or when what it was made from has changed. Answers whether it wrote one. */
export async function upgradeExamLearningPlanIfNeeded(project: ZibObject): Promise<boolean> {
  const before = read(project);
  const changes = before && (await planFor(project, before.config));
  if (!changes) return false;
  // The user may have saved something else meanwhile: only the plan's own fields are written.
  const isWritten = await changeStoredConfig(project, (now) =>
    dequal(basisOf(now), basisOf(before)) ? { ...now.config, ...changes } : undefined,
  );
  return isWritten || upgradeExamLearningPlanIfNeeded(project);
}

type Stored = NonNullable<ReturnType<typeof read>>;

/** The configuration is one text with several writers. Answers whether `change` gave a new one. */
function changeStoredConfig(project: ZibObject, change: (now: Stored) => StoredConfig | undefined): Promise<boolean> {
  return withLock(examConfigLock(project), () =>
    writeGuarantee("changeExamConfig", { pauseUndoRedo: true }, async () => {
      const now = read(project);
      const config = now && change(now);
      if (config) await project.setPowerupPropertyAsEnum(Deck, ConfigSlot, JSON.stringify(config));
      return !!config;
    }),
  );
}

/** Whoever writes the configuration of an exam holds it. */
export const examConfigLock = ({ _id, owner }: ZibObject): string => `examConfig:${owner}:${_id}`;

function read(project: ZibObject): { config: StoredConfig; examDate?: string } | undefined {
  const config: StoredConfig | null = project.getPowerupPropertyJSON(Deck, ConfigSlot);
  if (!config || typeof config !== "object" || Array.isArray(config) || config.version !== 2) return undefined;
  return { config, examDate: project.getPowerupProperty(Deck, ExamSchedulerDate) };
}

/** What a plan follows from. */
function basisOf({ config, examDate }: Stored): unknown[] {
  const { learningCardUnitsPerWeek, learningEndDate, learningStartDate, newAmountAddedDaily } = config;
  return [examDate, learningCardUnitsPerWeek, learningStartDate, learningEndDate, newAmountAddedDaily];
}

async function planFor(project: ZibObject, config: StoredConfig): Promise<StoredConfig | undefined> {
  const { learningCardUnitsPerWeek: chosen = {} } = config;
  const isUnchanged =
    dequal(chosen, config.learningCardUnitsPerWeekAtKessaro1_28_54Upgrade ?? {}) &&
    getWeeklyNewCardAmount(config) === (config.newCardsPerWeekAtKessaro1_28_54Upgrade ?? 0);
  if (getLearningPlan(config) && isUnchanged) return undefined;
  return Object.keys(chosen).length === 0 ? freshPlan(project, config) : planAsChosen(project, config, chosen);
}

/** Nothing for an exam that is over. */
async function freshPlan(project: ZibObject, config: StoredConfig): Promise<StoredConfig | undefined> {
  const today = getToday(project.owner);
  const examDate = project.getExamDate();
  if (!examDate || examDate < today) return undefined;
  const start = parseDayText(config.learningStartDate) ?? today;
  const end = parseDayText(config.learningEndDate) ?? getDefaultLearningEnd(examDate, today);
  const cards = await getLearningProjectCards(project, { includeLearnedCards: true });
  const expectedNewCards = await estimateExpectedNewCards([project], config, end, today);
  return planOver({ cards, config, dayKeys: getStudyDayKeys(project), end, expectedNewCards, start, today });
}

interface PlanOf {
  cards: readonly LearnedCard[];
  config: StoredConfig;
  dayKeys: readonly WeekdayKey[];
  expectedNewCards: number;
  start: Date;
  end: Date;
  today: Date;
}

function planOver({ cards, config, dayKeys, end, expectedNewCards, start, today }: PlanOf): StoredConfig {
  const learningDays = getStudyDays(start, end, dayKeys, today);
  const cardsPerWeek = buildPlanCardsPerWeek({ cards, expectedNewCards, learningDays, start, end }, today);
  const toLearn = subtractLearnedCards(cards, cardsPerWeek);
  return {
    learningStartDate: toDayText(start),
    learningEndDate: toDayText(end),
    ...basisToRemember(config),
    learningPlan: makeLearningPlan(cardsPerWeek, expectedNewCards, cards.length),
    dailyNumberOfLearningProjectSectionsInNeedToLearnGoal: getDailyLearningGoal(toLearn, learningDays, start, end),
  };
}

async function planAsChosen(project: ZibObject, config: StoredConfig, chosen: CardsPerWeek): Promise<StoredConfig> {
  const today = getToday(project.owner);
  const cards = await getLearningProjectCards(project, { includeLearnedCards: true });
  const isOutdated = sum(Object.values(chosen).map((count) => Math.max(0, Math.round(count)))) !== cards.length;
  const cardsPerWeek: Record<string, number> = isOutdated
    ? redistributeRemainingCards(chosen, cards, today)
    : { ...chosen };
  const end = parseDayText(config.learningEndDate);
  const expectedNewCards = end ? await estimateExpectedNewCards([project], config, end, today) : 0;
  if (end && expectedNewCards > 0) {
    const dayKeys = getStudyDayKeys(project);
    const expected = spreadCardsOverWeeks(expectedNewCards, today, end, { dayKeys });
    for (const [week, count] of Object.entries(expected)) cardsPerWeek[week] = (cardsPerWeek[week] ?? 0) + count;
  }
  const start = parseDayText(config.learningStartDate);
  const toLearn = subtractLearnedCards(cards, cardsPerWeek);
  return {
    ...basisToRemember(config),
    learningPlan: makeLearningPlan(cardsPerWeek, expectedNewCards, cards.length),
    ...(isOutdated &&
      start &&
      end && {
        dailyNumberOfLearningProjectSectionsInNeedToLearnGoal: getDailyLearningGoal(
          toLearn,
          getDaysBetween(start, end),
          start,
          end,
        ),
      }),
  };
}

function basisToRemember(config: StoredConfig): StoredConfig {
  return {
    learningCardUnitsPerWeekAtKessaro1_28_54Upgrade: config.learningCardUnitsPerWeek,
    newCardsPerWeekAtKessaro1_28_54Upgrade: getWeeklyNewCardAmount(config),
  };
}

/** What spreading anew would lead to. Nothing is written. */
export async function previewReplan(project: ZibObject, end?: Date): Promise<ExamConfig["learningPlan"]> {
  const stored = read(project);
  return stored && (await freshPlan(project, spreadAnew(stored.config, project, end)))?.learningPlan;
}

/** A day for learning that has passed gives way to the usual one, or all cards would fall on today. */
function spreadAnew(config: StoredConfig, project: ZibObject, end?: Date): StoredConfig {
  const today = getToday(project.owner);
  const examDate = project.getExamDate();
  const planned = end ?? parseDayText(config.learningEndDate);
  const isUsable = planned && planned >= today;
  const until = isUsable ? planned : examDate && getDefaultLearningEnd(examDate, today);
  return { ...config, learningEndDate: until && toDayText(until), learningCardUnitsPerWeek: undefined };
}

/**
 * Spreads what is left over the weeks from now on, up to a day if one is given: after cards were missed, or when the plan no
 * longer matches them. The chosen weeks are replaced too, or the next change would bring the old ones back.
 */
export async function replanLearning(project: ZibObject, end?: Date): Promise<void> {
  const before = read(project);
  const changes = before && (await freshPlan(project, spreadAnew(before.config, project, end)));
  if (!changes?.learningPlan) return;
  const { cardsPerWeek, expectedNewCards } = changes.learningPlan;
  const expected = shareOut(expectedNewCards, Object.entries(cardsPerWeek));
  const withoutExpected = expected.map(([week, count]) => [week, Math.max(0, cardsPerWeek[week]! - count)]);
  const learningCardUnitsPerWeek = Object.fromEntries(withoutExpected);
  await changeStoredConfig(project, ({ config }) => ({
    ...config,
    ...changes,
    learningCardUnitsPerWeek,
    learningCardUnitsPerWeekAtKessaro1_28_54Upgrade: learningCardUnitsPerWeek,
  }));
}

/** The weeks from now on share what is not learnt yet as the old plan did. What was learnt stays in its week. */
export function redistributeRemainingCards(
  oldPlan: CardsPerWeek,
  cards: readonly LearnedCard[],
  today: Date,
): Record<string, number> {
  const current = getWeekId(today);
  const learned = Object.entries(countLearnedCardsByWeek(cards)).filter(([week]) => week <= current);
  const remaining = cards.filter((card) => !card.isLearned).length;
  const upcoming = Object.entries(oldPlan)
    .filter(([week]) => week >= current)
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([week, count]): [string, number] => [week, Math.max(0, count)]);
  const isPlanned = sum(upcoming.map(([, count]) => count)) > 0;
  const shares: [string, number][] = isPlanned ? shareOut(remaining, upcoming) : [[current, remaining]];
  const plan: Record<string, number> = {};
  for (const [week, count] of [...learned, ...(remaining > 0 ? shares : [])]) plan[week] = (plan[week] ?? 0) + count;
  return plan;
}

interface PlanBasis {
  cards: readonly LearnedCard[];
  expectedNewCards: number;
  learningDays: readonly Date[];
  start: Date;
  end: Date;
  /** The user's own weeks. They hold as long as they add up. */
  upcomingCardsPerWeek?: CardsPerWeek;
}

export function buildPlanCardsPerWeek(
  { cards, end, expectedNewCards, learningDays, start, upcomingCardsPerWeek = {} }: PlanBasis,
  today: Date,
): Record<string, number> {
  const total = cards.filter((card) => !card.isLearned).length + expectedNewCards;
  const own = Object.entries(upcomingCardsPerWeek);
  const isUsable =
    own.length > 0 &&
    own.every(([week, count]) => count <= 0 || week >= getWeekId(today)) &&
    sum(own.map(([, count]) => count)) === total;
  const from = later(start, today);
  const days = learningDays.filter((day) => day >= from);
  const upcoming = isUsable ? upcomingCardsPerWeek : spreadCardsOverWeeks(total, from, later(end, from), { days });
  const plan = countLearnedCardsByWeek(cards);
  for (const [week, count] of Object.entries(upcoming)) if (count > 0) plan[week] = (plan[week] ?? 0) + count;
  return plan;
}

/**
 * The plan of an exam that is being set up, from the decks that it covers. Nothing is written. `newCards`: cards without an
 * answer that the user wants to learn first. `wishes`: about files, and not written yet.
 */
export async function planForSetup(
  config: ExamConfig,
  decks: readonly ZibObject[],
  newCards = 0,
  wishes: readonly ContentWish[] = [],
): Promise<Partial<ExamConfig>> {
  const today = getToday(decks[0]?.owner);
  const end = parseDayText(config.learningEndDate) ?? getDefaultLearningEnd(config.examDate, today);
  const found = await Promise.all(decks.map((deck) => getLearningProjectCards(deck, { includeLearnedCards: true })));
  const cards: LearnedCard[] = [...new Map(found.flat().map((card) => [card.cardId, card])).values()];
  const toLearn = Array.from({ length: newCards }, () => ({ isLearned: false }));
  // Without a schedule the user has said that nothing new is to come.
  const hasNewContent = config.learningScheduleType !== undefined;
  const expectedNewCards = hasNewContent ? await estimateExpectedNewCards(decks, config, end, today, wishes) : 0;
  const dayKeys = config.prioritizedStudyDays;
  return planOver({ cards: [...cards, ...toLearn], config, dayKeys, end, expectedNewCards, start: today, today });
}

/** How many cards the user expects to add in a week. */
function getWeeklyNewCardAmount({ newAmountAddedDaily }: StoredConfig): number {
  const amounts: unknown[] = Object.values(newAmountAddedDaily ?? {});
  return sum(amounts.map((count) => (typeof count === "number" ? Math.max(0, count) : 0)));
}

/** From today to the end of learning. */
async function estimateExpectedNewCards(
  projects: readonly ZibObject[],
  config: StoredConfig,
  end: Date,
  today: Date,
  wishes: readonly ContentWish[] = [],
): Promise<number> {
  if (end < today) return 0;
  const days = daysBetween(today, addDays(end, 1));
  const toCome = await Promise.all(projects.map((project) => contentToCome().countCards(project, wishes)));
  return Math.round((getWeeklyNewCardAmount(config) * days) / 7) + sum(toCome);
}
