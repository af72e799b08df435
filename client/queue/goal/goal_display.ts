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

export function getCurrentGoalTarget(info: GoalDisplayInfo): number {
  if (info.goalKind === "due" || info.goalKind === "global") return info.goalTarget;
  return info.isFirstGoalDone ? info.studiedToday + info.totalDue : info.firstGoalTarget;
}

export function getRemainingTowardCurrentGoal(info: GoalDisplayInfo): number {
  if (info.goalKind === "due") return info.displayCount;
  return Math.min(info.totalDue, Math.max(0, getCurrentGoalTarget(info) - info.studiedToday));
}
