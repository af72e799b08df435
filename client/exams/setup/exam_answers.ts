import { dequal } from "dequal";
import type { ContentWish } from "#client/cards/needs.ts";
import { daysBetween, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { type CatchUpPeriod, type ExamConfig, normalizeExamConfig } from "#client/records/exam_config.ts";
import type { WeekdayKey } from "#client/records/weekdays.ts";
import type { ExamSlide } from "./slide_table.ts";
import { examSchedulerSlides } from "./slide_table.ts";

/** What the user has answered while setting up an exam. Nothing of it is written before the last slide. */
export interface ExamAnswers {
  content: "single" | "multiple" | "lectures";
  /** Documents that the exam is on, where it is not on all of the deck. */
  documentIds: readonly string[];
  /** Of the exam, where its deck has another one or none yet. */
  name: string;
  examDate?: Date;
  learning: LearningAnswers;
  hasFinalReview: boolean;
  hasMastery: boolean;
  /** That of an exam that exists. */
  goal?: ChosenGoal;
  /** Which of the proposed goals. When not given, the one that the exam has, or the recommended one. */
  goalKey?: string;
  studyDays: readonly WeekdayKey[];
}

/** About content that the user does not know yet. */
export interface LearningAnswers {
  isStillLearning: boolean;
  scheduleType: "class_schedule" | "self_studying_exam";
  /** Expected to be added: in each week with a class, in all for who sets the pace. */
  newCards: number;
  /** Cards without an answer are learnt by the plan. Otherwise they are practised like all others. */
  relearnsNewCards: boolean;
  /** The last day for learning. */
  end?: Date;
}

export interface ChosenGoal {
  min: number;
  max: number;
  catchUpPeriod?: CatchUpPeriod;
}

export interface SetupState {
  /** The exam exists: the user begins with what is set, and goes from there to single questions. */
  isExisting: boolean;
  /** It is on some documents. */
  isCollection?: boolean;
  isFolder?: boolean;
  /** Cards that were left undone. */
  overdueCards: number;
  /** Cards without an answer. */
  newCards?: number;
  /** How many documents with cards, and lectures, there are to choose from. */
  documentCount: number;
  lectureCount?: number;
  /** Whole days until the exam, once its date is chosen. */
  daysLeft?: number;
  /** Once it is known what the plan asks for. */
  isForToday?: boolean;
  canUpload?: boolean;
  hasContentList?: boolean;
}

/** They are done within a day or two, and need no catching up. */
export const FEW_CARDS = 20;

/** Only the questions that matter for this exam. */
export function slidesOf(answers: ExamAnswers, state: SetupState): ExamSlide[] {
  const { content, hasFinalReview, learning } = answers;
  const { daysLeft = 2, documentCount, isExisting, lectureCount = 0, newCards = 0, overdueCards } = state;
  const isOnAll = content === "single";
  // For an exam tomorrow there is nothing to spread.
  const hasDays = daysLeft > 1;
  const isLearning = learning.isStillLearning && hasDays;
  // On its own day there is nothing to plan at all.
  const hasPlan = daysLeft > 0;
  const isAsked: Record<ExamSlide, boolean> = {
    welcome: !isExisting,
    content: !isExisting && documentCount + lectureCount > 1,
    "content-select": isExisting ? !!state.isCollection : content === "multiple",
    "content-lectures": !isExisting && content === "lectures",
    "deck-name": !isExisting && !isOnAll,
    "exam-date": true,
    "folder-exam-name": isOnAll && !!state.isFolder,
    "still-learning": hasDays,
    "learning-schedule-type": isLearning,
    "new-content-amount": isLearning,
    "existing-cards": isLearning && newCards > 0 && !isExisting,
    "learning-finish-date": isLearning,
    "learning-content-upload": isLearning && !!state.canUpload,
    "learning-available-content": isLearning && !!state.hasContentList,
    "learning-schedule-preview": isLearning,
    "how-it-works": !isExisting && hasPlan,
    "catch-up": !isExisting && overdueCards > FEW_CARDS,
    "high-retention": false,
    retrievability: hasPlan,
    "daily-goal": hasDays,
    "daily-goal-preview": !isExisting && hasPlan && state.isForToday !== false,
    "study-days": hasDays,
    // A card can be asked until it is known only in the last review.
    mastery: hasFinalReview && hasPlan,
    progress: false,
    "stays-on-track": false,
    confirm: true,
  };
  return examSchedulerSlides.flatMap(({ key }) => (isAsked[key] ? key : []));
}

/** An answer, or what followed from it, may have taken a question away: then the next one is asked, or on the way back the one before. */
export function slideNear(wanted: ExamSlide, slides: readonly ExamSlide[], isBack = false): ExamSlide {
  const order = examSchedulerSlides.map(({ key }) => key);
  if (isBack) return slides.findLast((slide) => order.indexOf(slide) < order.indexOf(wanted)) ?? slides[0]!;
  return slides.find((slide) => order.indexOf(slide) >= order.indexOf(wanted)) ?? "confirm";
}

/** Of an exam that exists, each question leads back to the summary; those about learning belong together. */
export function slideAfter(slide: ExamSlide, slides: readonly ExamSlide[], isExisting: boolean): ExamSlide {
  const next = slides[slides.indexOf(slide) + 1] ?? "confirm";
  return isExisting && !(isAboutLearning(slide) && isAboutLearning(next)) ? "confirm" : next;
}

const isAboutLearning = (slide: ExamSlide): boolean =>
  slide === "still-learning" ||
  slide === "new-content-amount" ||
  slide === "existing-cards" ||
  slide.startsWith("learning-");

export function answersOf(config: ExamConfig | undefined, today: Date): ExamAnswers {
  const learning: LearningAnswers = {
    isStillLearning: false,
    scheduleType: "class_schedule",
    newCards: 0,
    relearnsNewCards: false,
  };
  const common = { content: "single", documentIds: [], name: "" } as const;
  if (!config) return { ...common, learning, hasFinalReview: true, hasMastery: true, studyDays: [] };
  const end = parseDayText(config.learningEndDate);
  const perWeek = Object.values(config.newAmountAddedDaily ?? {}).reduce((sum, count) => sum + count, 0);
  const isSelfStudy = config.learningScheduleType === "self_studying_exam";
  const weeks = isSelfStudy && end ? weeksUntil(end, today) : 1;
  return {
    ...common,
    name: config.examName ?? "",
    examDate: config.examDate,
    learning: {
      ...learning,
      isStillLearning: perWeek > 0 || Object.values(config.learningPlan?.cardsPerWeek ?? {}).some((count) => count > 0),
      scheduleType: isSelfStudy ? "self_studying_exam" : "class_schedule",
      newCards: Math.round(perWeek * weeks),
      end,
    },
    hasFinalReview: config.enableRetrievabilityPeriod,
    hasMastery: config.enableMasteryGuarantee,
    goal: { min: config.dailyGoalRangeMin, max: config.dailyGoalRangeMax, catchUpPeriod: config.catchUpPeriod },
    studyDays: config.prioritizedStudyDays,
  };
}

/** An exam that exists keeps its goal until an answer changes that a plan follows from. */
export function keptGoalOf(answers: ExamAnswers, before: ExamAnswers): ChosenGoal | undefined {
  const basisOf = ({ goalKey: _, name: __, ...basis }: ExamAnswers) => basis;
  return dequal(basisOf(answers), basisOf(before)) ? before.goal : undefined;
}

/** What is ticked again after it was unticked, or the other way round, is as it was: nothing is wished any more. */
export function withWish(wishes: readonly ContentWish[], wish: ContentWish): readonly ContentWish[] {
  const { sectionId, sourceId } = wish;
  const others = wishes.filter((each) => each.sourceId !== sourceId || each.sectionId !== sectionId);
  return others.length < wishes.length ? others : [...wishes, wish];
}

const weeksUntil = (end: Date, today: Date): number => Math.max(1, daysBetween(today, end) + 1) / 7;

/** For previews and for saving. What the exam had beside the answers, such as its learning plan, stays. */
export function configOf(answers: ExamAnswers, existing: ExamConfig | undefined): ExamConfig | undefined {
  const { content, examDate, goal, hasFinalReview, hasMastery, name, studyDays } = answers;
  if (!examDate) return undefined;
  const range = goal && { dailyGoalRangeMin: goal.min, dailyGoalRangeMax: goal.max };
  const config = {
    ...existing,
    ...range,
    // The deck of some documents has the name itself.
    examName: (content === "single" && name.trim()) || undefined,
    catchUpPeriod: goal?.catchUpPeriod,
    enableRetrievabilityPeriod: hasFinalReview,
    enableMasteryGuarantee: hasFinalReview && hasMastery,
    prioritizedStudyDays: studyDays,
  };
  return normalizeExamConfig(config, examDate);
}

/** What the plan for new content is made from. */
export function learningConfigOf({ learning }: ExamAnswers, end: Date, today: Date): Partial<ExamConfig> {
  const { isStillLearning, newCards, relearnsNewCards, scheduleType } = learning;
  const weeks = scheduleType === "self_studying_exam" ? weeksUntil(end, today) : 1;
  return {
    learningEndDate: toDayText(end),
    learningScheduleType: isStillLearning ? scheduleType : undefined,
    newAmountAddedDaily: isStillLearning && newCards > 0 ? { week: newCards / weeks } : undefined,
    // The weeks of an earlier plan no longer add up.
    learningCardUnitsPerWeek: undefined,
    treatNewStateCardsAsNeedToLearnForPreview: (isStillLearning && relearnsNewCards) || undefined,
  };
}
