import {
  getExamIdsSatisfiedToday,
  getPracticedByScopeForToday,
  getQueueActionsTodayIncludingPending,
  getTodaysDailyGoalInfo,
  getTodaysDailyGoalProgressIncludingPending,
} from "#client/cards/goals/daily_goal.ts";
import { getCardsTodayTarget } from "#client/cards/todays_goal/todays_goal.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import {
  computeGlobalGoalDisplay,
  computeSubQueueGoalDisplay,
  type GoalDisplayInfo,
  type SubQueueGoal,
} from "./goal_display.ts";

interface QueueOfGoal {
  knowledgeBaseId: string;
  /** Cards left in the queue. */
  numberOfCards: number;
  subQueueId?: string;
  studiedInSession?: number;
}

/** Reactive: it moves with each answer, before that is written. */
export function getQueueGoalDisplay(queue: QueueOfGoal): GoalDisplayInfo {
  const { knowledgeBaseId, numberOfCards, studiedInSession = 0, subQueueId } = queue;
  if (subQueueId) {
    const subQueueGoal = getSubQueueGoal(knowledgeBaseId, subQueueId);
    const studiedInScope = getStudiedInScope(knowledgeBaseId, subQueueGoal);
    return computeSubQueueGoalDisplay({ numberOfCards, studiedInScope, studiedInSession, subQueueGoal });
  }
  const progress = getTodaysDailyGoalProgressIncludingPending(knowledgeBaseId);
  return computeGlobalGoalDisplay({
    dailyTarget: getCardsTodayTarget(knowledgeBaseId),
    studiedToday: getQueueActionsTodayIncludingPending(knowledgeBaseId),
    totalDue: Math.max(0, numberOfCards),
    goalProgress: progress?.progress,
    satisfiedExamCredit: progress?.satisfiedExamCredit,
  });
}

/** The exam that the deck belongs to, or the active decks, if they have a part in today's goal. */
function getSubQueueGoal(knowledgeBaseId: string, subQueueId: string): SubQueueGoal | null {
  const deck = getZibCollection(knowledgeBaseId).findOne(subQueueId);
  if (!deck) return null;
  const record = getTodaysDailyGoalInfo(knowledgeBaseId);
  const examGoals = record?.examGoalsByExamId ?? {};
  const status = deck.getDeckActiveStatusRecursiveSlow();
  const exam = deck.firstInclusiveZibOrAncestorMatchingPredicate(
    (zib) => zib._id in examGoals && !!zib.getExamConfig(),
  );
  if (exam) return examGoal(exam, examGoals);
  const [onlyExamId, ...otherExams] = Object.keys(examGoals);
  if (status === DeckActiveStatus.InAnyExam && onlyExamId && otherExams.length === 0) {
    return examGoal(getZibCollection(knowledgeBaseId).findOne(onlyExamId) ?? { _id: onlyExamId }, examGoals);
  }
  if (status !== DeckActiveStatus.InAnyActive || record?.activeGoal === undefined) return null;
  return { goalKind: "active", goalTarget: record.activeGoal, scopeKey: "active" };
}

function examGoal(exam: ZibObject | { _id: string }, examGoals: Record<string, number>): SubQueueGoal {
  const examName = "getKeyAsString" in exam ? exam.getKeyAsString() : "";
  return { goalKind: "exam", goalTarget: examGoals[exam._id]!, scopeKey: exam._id, examName };
}

function getStudiedInScope(knowledgeBaseId: string, goal: SubQueueGoal | null): number {
  if (!goal) return 0;
  const practised = getPracticedByScopeForToday(knowledgeBaseId)[goal.scopeKey] ?? 0;
  const isSatisfied = goal.goalKind === "exam" && getExamIdsSatisfiedToday(knowledgeBaseId).has(goal.scopeKey);
  return isSatisfied ? Math.max(practised, Math.ceil(goal.goalTarget)) : practised;
}
