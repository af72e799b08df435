import type { DailyGoalRecord } from "#client/cards/goals/daily_goal_record.ts";
import { translate } from "#client/runtime/translate.ts";

/** The one number that a queue shows, and the goal that it counts towards. */
export interface GoalDisplayInfo {
  /** The whole day's goal, that of an exam or of the active decks, or only what is due in this queue. */
  goalKind: "global" | "exam" | "active" | "due";
  /** Cards left to the present target, never more than the queue has. */
  displayCount: number;
  firstGoalTarget: number;
  /** The first target until it is reached, then the next one within reach. */
  goalTarget: number;
  isFirstGoalDone: boolean;
  /** Rising. Only once the day's goal is reached. */
  stretchTargets: readonly number[];
  /** What counts toward the goal. */
  studiedToday: number;
  totalDue: number;
  /** "active", or the exam's deck. */
  scopeKey?: string;
  examName?: string;
}

/** One part of the day's goal. */
export interface GoalSegment {
  scopeKey: string;
  label: string;
  target: number;
  studied: number;
  examId?: string;
  /** Its exam needs more than its part of the goal. */
  hasWarning?: boolean;
}

/** Today's goal in figures, for whoever shows it outside of practice. */
export interface TodaysGoal {
  goalTarget: number;
  /** Also when nothing is left to practise that the goal could ask for. */
  isDoneForToday: boolean;
  practiceMinutes: number;
  segments: readonly GoalSegment[];
}

export interface TodaysGoalInputs {
  goal: Pick<GlobalGoalInputs, "dailyTarget" | "goalProgress" | "satisfiedExamCredit" | "studiedToday">;
  mode: string;
  dueCards: number;
  /** By the parts of the goal. */
  cardsByScope: Readonly<Record<string, number>>;
  secondsPerCard: number;
  segments: readonly GoalSegment[];
}

export function computeTodaysGoal(inputs: TodaysGoalInputs): TodaysGoal {
  const { cardsByScope, dueCards, goal, mode, secondsPerCard, segments } = inputs;
  const { dailyTarget, goalProgress, satisfiedExamCredit = 0, studiedToday } = goal;
  const goalTarget = Math.max(0, Math.ceil(dailyTarget ?? 0));
  const credit = Math.min(goalProgress ?? studiedToday, studiedToday + satisfiedExamCredit);
  const remaining = Math.max(0, goalTarget - credit);
  // There are days on which fewer are due than the goal asks for.
  const toPractise = Math.min(remaining, dueCards);
  const whole = { scopeKey: "all", label: translate("Today's Cards"), target: goalTarget, studied: credit };
  return {
    goalTarget,
    isDoneForToday: (goalTarget > 0 && remaining === 0) || (mode === "empty_all_due_each_day" && dueCards === 0),
    practiceMinutes: toPractise > 0 ? Math.max(1, Math.round((toPractise * secondsPerCard) / 60)) : 0,
    segments: withCardsLeft(segments.length > 0 ? segments : [whole], toPractise, cardsByScope),
  };
}

/**
 * The parts of the goal with the cards that are left to it, so that these add up. Each gets what it lacks, as far as it has cards,
 * and the last one the rest.
 */
export function withCardsLeft(
  segments: readonly GoalSegment[],
  toPractise: number,
  cardsByScope: Readonly<Record<string, number>>,
): GoalSegment[] {
  let rest = toPractise;
  const shared = segments.map((segment, index) => {
    const { scopeKey, studied, target } = segment;
    const lacks = Math.min(Math.max(0, target - studied), cardsByScope[scopeKey] ?? 0, rest);
    const left = index === segments.length - 1 ? rest : lacks;
    rest -= left;
    return { ...segment, target: studied + left };
  });
  return shared.filter(({ target }) => target > 0);
}

export interface GlobalGoalInputs {
  /** Null while there is none. */
  dailyTarget: number | null;
  studiedToday: number;
  totalDue: number;
  /** Cards credited to the parts of the goal. */
  goalProgress?: number;
  /** For exams that were done without practising their whole part. */
  satisfiedExamCredit?: number;
}

export function computeGlobalGoalDisplay(inputs: GlobalGoalInputs): GoalDisplayInfo {
  const { dailyTarget, goalProgress, satisfiedExamCredit = 0, studiedToday, totalDue } = inputs;
  const hasTarget = dailyTarget !== null && dailyTarget > 0;
  const everything = studiedToday + totalDue;
  const firstGoalTarget = Math.ceil(hasTarget ? dailyTarget : everything);
  const credit = hasTarget ? Math.min(goalProgress ?? studiedToday, studiedToday + satisfiedExamCredit) : studiedToday;
  const common = { goalKind: "global", firstGoalTarget, totalDue } as const;
  if (credit < firstGoalTarget) {
    return {
      ...common,
      displayCount: Math.min(totalDue, firstGoalTarget - credit),
      goalTarget: firstGoalTarget,
      isFirstGoalDone: false,
      stretchTargets: [],
      studiedToday: credit,
    };
  }
  const stretchTargets = computeStretchTargets(firstGoalTarget, studiedToday).filter((target) => target <= everything);
  const goalTarget = stretchTargets.find((target) => target > studiedToday) ?? everything;
  return {
    ...common,
    displayCount: Math.max(0, goalTarget - studiedToday),
    goalTarget,
    isFirstGoalDone: firstGoalTarget > 0,
    stretchTargets,
    studiedToday,
  };
}

/** Each two and a half times the one before, up to the first one that is not reached yet. */
export function computeStretchTargets(firstTarget: number, studied: number): number[] {
  const targets: number[] = [];
  let target = Math.max(0, Math.ceil(firstTarget));
  while (target > 0 && target <= studied) {
    target = Math.max(target + 1, Math.round(2.5 * target));
    targets.push(target);
  }
  return targets;
}

/** The part of the day's goal that the practice of one deck counts for. */
export interface SubQueueGoal {
  goalKind: "exam" | "active";
  goalTarget: number;
  scopeKey: string;
  examName?: string;
}

export interface SubQueueGoalInputs {
  /** Nothing for a deck that has no part in the day's goal. */
  subQueueGoal: SubQueueGoal | null;
  numberOfCards: number;
  studiedInScope: number;
  /** Since the queue was opened. */
  studiedInSession: number;
}

export function computeSubQueueGoalDisplay(inputs: SubQueueGoalInputs): GoalDisplayInfo {
  const { numberOfCards, studiedInScope, studiedInSession, subQueueGoal } = inputs;
  const totalDue = Math.max(0, numberOfCards);
  if (!subQueueGoal) return dueDisplay(totalDue, studiedInSession);
  const { goalTarget, ...goal } = subQueueGoal;
  const target = Math.max(0, Math.ceil(goalTarget));
  return {
    ...goal,
    displayCount: Math.min(totalDue, Math.max(0, target - studiedInScope)),
    firstGoalTarget: target,
    goalTarget: target,
    isFirstGoalDone: studiedInScope >= target,
    stretchTargets: [],
    studiedToday: studiedInScope,
    totalDue,
  };
}

function dueDisplay(totalDue: number, studiedToday: number): GoalDisplayInfo {
  const goalTarget = studiedToday + totalDue;
  return {
    goalKind: "due",
    displayCount: totalDue,
    firstGoalTarget: goalTarget,
    goalTarget,
    isFirstGoalDone: false,
    stretchTargets: [],
    studiedToday,
    totalDue,
  };
}

function getCurrentGoalTarget(info: GoalDisplayInfo): number {
  if (info.goalKind === "due" || info.goalKind === "global") return info.goalTarget;
  return info.isFirstGoalDone ? info.studiedToday + info.totalDue : info.firstGoalTarget;
}

export function getRemainingTowardCurrentGoal(info: GoalDisplayInfo): number {
  if (info.goalKind === "due") return info.displayCount;
  return Math.min(info.totalDue, Math.max(0, getCurrentGoalTarget(info) - info.studiedToday));
}

export function isScopeGoalReached({ displayCount, goalKind }: GoalDisplayInfo): boolean {
  return (goalKind === "exam" || goalKind === "active") && displayCount <= 0;
}

/** The present target as far as today's cards go: a small collection has days on which fewer are due than the goal asks for. */
export function getReachableTarget({ displayCount, studiedToday }: GoalDisplayInfo): number {
  return studiedToday + displayCount;
}

/** The number beside a deck: what its exam still wants today, or else what is due. */
export function getQueueCountBadge(count: number, info: GoalDisplayInfo): { count: number; kind: "due" | "for_today" } {
  const isWanted = info.goalKind === "exam" && !isScopeGoalReached(info);
  return isWanted ? { count: info.displayCount, kind: "for_today" } : { count, kind: "due" };
}

/** The exams, the earliest first, and then the other cards: as one part where the goal does not tell them apart. */
export function buildGoalSegments(
  record: DailyGoalRecord,
  doneByScope: Readonly<Record<string, number>>,
  examOf: (examId: string) => { name?: string; date?: Date },
): GoalSegment[] {
  const segment = (scopeKey: string, label: string, goal = 0): GoalSegment[] =>
    goal > 0 ? [{ scopeKey, label, target: Math.ceil(goal), studied: doneByScope[scopeKey] ?? 0 }] : [];
  const timeOf = (examId: string) => examOf(examId).date?.getTime() ?? Number.MAX_SAFE_INTEGER;
  const exams = Object.entries(record.examGoalsByExamId ?? {})
    .sort(([one], [other]) => timeOf(one) - timeOf(other))
    .flatMap(([examId, goal]) =>
      segment(examId, examOf(examId).name || translate("Exam"), goal).map((each) => ({ ...each, examId })),
    );
  const others = [
    ...segment("active", translate("Currently Studying"), record.activeGoal),
    ...segment("other", translate("Daily Goal"), record.nonActiveGoal),
  ];
  if (!record.calculationDetails?.includeAllCardsInDailyGoal || others.length === 0) return [...exams, ...others];
  const sum = (field: "studied" | "target") => others.reduce((total, each) => total + each[field], 0);
  const [scopeKey, label] =
    exams.length > 0 ? ["non-exam-cards", translate("Non-Exam Cards")] : ["all-cards", translate("All Cards")];
  return [...exams, { scopeKey, label, target: sum("target"), studied: sum("studied") }];
}
