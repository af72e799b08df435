/*
 * Works out the ways to bring an exam back on schedule and applies the chosen one.
 * `applyRecommendedFix` and `reviewFixes` start from a warning, work it out afresh, and then
 * either save a new configuration or hand the deck to the `review` callback. The options come from
 * the planner, and each becomes an action that carries a whole `ExamConfig`, so applying one means
 * no more than saving it. Warnings about a changed daily goal leave both functions at once, by a
 * path of their own.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type ExamConfig, getDailyGoalRangeMaxForMin } from "#client/records/exam_config.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isUpcomingExamDeck } from "../decks/exam_decks.ts";
import { getDaysFromToday } from "../learning_days.ts";
import { replanLearning } from "../learning_plan/plan_building.ts";
import {
  acceptExamDailyGoalChangeWarning,
  dismissExamDailyGoalChangeWarning,
} from "../todays_goal/exam_goal_warnings.ts";
import type { ExamGoalChangeWarning } from "../todays_goal/exam_part.ts";
import { computeExamBehindWarning } from "./behind_warning.ts";
import { checkIfBehindOnExams } from "./exam_check_call.ts";
import { setExamDateForDeck } from "./exam_dates.ts";
import { getCatchUpOptions, planCardsPerDay } from "./exam_planner.ts";
import {
  type BehindWarning,
  getVisibleExamWarningForExam,
  refreshExamWarningBeforeAction,
  setExamWarningsOfType,
} from "./exam_warnings.ts";
import { getDailyGoalChoices } from "./goal_choices.ts";
import type { CatchUpOption, DailyGoalChoice, DailyGoalRangePlan, ExamPlanOptions } from "./schedule_info.ts";

/** What the user can do about an exam that is behind: work more for some days, or more each day. */

interface FixBase {
  /**
   * Made from the numbers of the option, such as `catchup_5_80` or `goal_45`, so the same proposal
   * keeps its key when the options are worked out again.
   */
  key: string;
  /**
   * The complete configuration with the fix already in it, ready for
   * `applyExamSchedulerWarningFix`.
   */
  config: ExamConfig;
  permanentDailyGoalRangeMin: number;
  permanentDailyGoalMax: number;
}
export interface CatchUpAction extends FixBase {
  kind: "catchUp";
  option: CatchUpOption;
  days: number;
  temporaryDailyGoalMax: number;
  /** Also after the catch-up more is asked for than now. */
  increasesDailyGoal: boolean;
}
export interface RaiseAction extends FixBase {
  kind: "raiseDailyGoal";
  option: DailyGoalChoice;
}
export type ExamFixAction = CatchUpAction | RaiseAction;

export interface ExamFixOptions {
  catchUpActions: CatchUpAction[];
  raiseActions: RaiseAction[];
  dailyGoalRange: DailyGoalRangePlan;
  /**
   * Absent only when there is neither a catch-up nor a raise to offer.
   */
  recommendedAction?: ExamFixAction;
}

export async function computeExamSchedulerWarningFixOptions(
  deck: ZibObject,
  config: ExamConfig,
  planOptions?: Pick<ExamPlanOptions, "askedBy">,
): Promise<ExamFixOptions> {
  const { _id, owner } = deck;
  // Has to come first: its range limits the raises below and is also what the catch-up options are
  // worked out from.
  const dailyGoalRange = await planCardsPerDay(_id, owner, config, planOptions);
  // Keeps only choices that really raise the maximum. With a present maximum of 50, a choice of up
  // to 50 is dropped and one of up to 56 stays.
  const raiseTo = (max: number) =>
    getDailyGoalChoices({ ...dailyGoalRange, max })
      .map((choice) => raiseAction(choice, config))
      .filter((action) => action.permanentDailyGoalMax > config.dailyGoalRangeMax);
  const smallRaises = raiseTo(dailyGoalRange.max);
  // Goes up to the widest range only when the proposed one holds no real raise. This list can be
  // empty too.
  const raiseActions = smallRaises.length > 0 ? smallRaises : raiseTo(dailyGoalRange.customMax);
  const options = await getCatchUpOptions(_id, owner, config, dailyGoalRange, planOptions);
  const catchUpActions = options.map((option) => catchUpAction(option, config));
  // The smoothed choice may have been filtered out as no raise; then the last one that remains is
  // taken.
  const recommendedRaise = raiseActions.find(({ option }) => option.choice === "smoothed") ?? raiseActions.at(-1);
  // Any catch-up goes before a raise, even one that also increases the daily goal.
  const recommendedAction = recommendCatchUp(catchUpActions, config.dailyGoalRangeMax) ?? recommendedRaise;
  return { catchUpActions, raiseActions, dailyGoalRange, recommendedAction };
}

/**
 * Replaces the catch-up period and the daily range together, since `afterMin` is only enough once
 * the catch-up has been done. An `afterMax` equal to the present maximum doesn't count as an
 * increase.
 */
export function catchUpAction(option: CatchUpOption, config: ExamConfig): CatchUpAction {
  const { afterMin, catchUp, days } = option;
  const afterMax = getDailyGoalRangeMaxForMin(afterMin);
  return {
    kind: "catchUp",
    key: `catchup_${days}_${catchUp.dailyGoalMax}`,
    option,
    days,
    config: { ...config, catchUpPeriod: catchUp, dailyGoalRangeMin: afterMin, dailyGoalRangeMax: afterMax },
    permanentDailyGoalRangeMin: afterMin,
    permanentDailyGoalMax: afterMax,
    temporaryDailyGoalMax: catchUp.dailyGoalMax,
    increasesDailyGoal: afterMax > config.dailyGoalRangeMax,
  };
}

/**
 * Takes the catch-up period out of the configuration, so an earlier one doesn't stay in force
 * beside the raised goal.
 */
function raiseAction(option: DailyGoalChoice, { catchUpPeriod: _, ...config }: ExamConfig): RaiseAction {
  const { maxCards, minCards } = option;
  return {
    kind: "raiseDailyGoal",
    key: `goal_${minCards}`,
    option,
    config: { ...config, dailyGoalRangeMin: minCards, dailyGoalRangeMax: maxCards } as ExamConfig,
    permanentDailyGoalRangeMin: minCards,
    permanentDailyGoalMax: maxCards,
  };
}

/** The one that asks for least in the long run, then for the least now, then for the shortest time. */
export function recommendCatchUp(actions: readonly CatchUpAction[], presentMax: number): CatchUpAction | undefined {
  // Options that end below the present maximum count only if there are no others. With a present
  // maximum of 50 and options ending at 45, 50 and 60, the 45 is dropped and 50 wins; with only 40
  // and 45, 40 wins.
  const enough = actions.filter((action) => action.permanentDailyGoalMax >= presentMax);
  return (enough.length > 0 ? enough : actions).toSorted(
    (one, other) =>
      Number(one.increasesDailyGoal) - Number(other.increasesDailyGoal) ||
      one.permanentDailyGoalMax - other.permanentDailyGoalMax ||
      one.temporaryDailyGoalMax - other.temporaryDailyGoalMax ||
      one.days - other.days,
  )[0];
}

/**
 * These three limits are inclusive: an exam with exactly 200 cards, 2000 expected answers and 60
 * days left still qualifies.
 */
const MOST_CARDS = 200;
const MOST_ANSWERS = 2000;
const MOST_DAYS = 60;

/** For a small exam that is near, the recommended way is taken with one tap. For others the user looks first. */
async function computeEligibleExamWarningRecommendedAction(
  deck: ZibObject,
  config: ExamConfig,
  estimatedRemainingInteractions: number | undefined,
): Promise<ExamFixAction | undefined> {
  const days = getDaysFromToday(config.examDate, undefined, deck.owner);
  // Without an estimate the size of the exam is unknown, so it counts as too large. The checks on
  // numbers at hand come before the cards are counted and plans are made.
  if (estimatedRemainingInteractions === undefined || estimatedRemainingInteractions > MOST_ANSWERS) return undefined;
  if (days < 0 || days > MOST_DAYS) return undefined;
  const cards = await deck.allCramItemsCount({ onlyDueCards: false, includeNeedToLearnCards: true });
  if (cards > MOST_CARDS) return undefined;
  return (await computeExamSchedulerWarningFixOptions(deck, config)).recommendedAction;
}

/** Nothing when the exam has caught up meanwhile: then the user is told. */
function getCurrentBehindWarningToApply(deck: ZibObject, shown: BehindWarning): Promise<BehindWarning | undefined> {
  // A deck that is no longer an upcoming exam gives no warning, just like one that has caught up.
  const recompute = async () => (isUpcomingExamDeck(deck) ? computeExamBehindWarning(deck) : undefined);
  return refreshExamWarningBeforeAction("behind_on_schedule", shown, recompute, deck.owner);
}

export async function applyExamSchedulerWarningFix(deck: ZibObject, config: ExamConfig): Promise<void> {
  // Saved before the warnings are cleared: if this fails, they stay. The date goes along with the
  // configuration because both are set by the same call.
  await setExamDateForDeck(deck, config.examDate, config, "exam_schedule_warning_fix_applied");
  await writeGuarantee("examWarningFixed", { pauseUndoRedo: true }, () =>
    setExamWarningsOfType("behind_on_schedule", [], deck.owner),
  );
  // The warnings of other exams are gone too, until somebody looks again.
  inBackground(checkIfBehindOnExams());
}

/** Opens the ways out of a warning, for the user to choose. Screens bring it. */
export type ReviewFixes = (deck: ZibObject, warning: BehindWarning) => void;

/** Spreads the content that is still to be learnt anew, up to the given day or the one that was planned. */
export async function fixLearningPlan(deck: ZibObject, end?: Date): Promise<void> {
  // Awaited, so that the check in the background starts only after the new plan is made.
  await replanLearning(deck, end);
  inBackground(checkIfBehindOnExams());
}

/** What the buttons of a warning do. */
export async function applyRecommendedFix(
  warning: BehindWarning | ExamGoalChangeWarning,
  owner: string,
  review: ReviewFixes,
): Promise<void> {
  // Needs only the id of the exam, so it returns before the deck is looked up.
  if (warning.type === "daily_goal_change") return acceptExamDailyGoalChangeWarning(warning.examId, owner);
  const deck = await getZibCollection(owner).findOneAsync(warning.examId);
  if (!deck) return;
  const present = await getCurrentBehindWarningToApply(deck, warning);
  // Read after the warning was refreshed, because the fix is built on this configuration and would
  // write its other fields back.
  const config = deck.getExamConfig();
  if (!present || !config) return;
  const remaining = deck.getExamProgressSnapshot()?.estimatedRemainingInteractions;
  // Nothing comes back for an exam that is too large, too far off or past, or without any option;
  // the user then gets the review instead.
  const action = await computeEligibleExamWarningRecommendedAction(deck, config, remaining);
  if (action) await applyExamSchedulerWarningFix(deck, action.config);
  else review(deck, present);
}

export async function reviewFixes(
  warning: BehindWarning | ExamGoalChangeWarning,
  owner: string,
  review: ReviewFixes,
): Promise<void> {
  // Here the changed goal is dismissed, whereas `applyRecommendedFix` accepts it.
  if (warning.type === "daily_goal_change") return dismissExamDailyGoalChangeWarning(warning.examId, owner);
  const deck = await getZibCollection(owner).findOneAsync(warning.examId);
  // Looks up the warning that is visible now and uses the one passed in only for its type and
  // exam. If none is visible any more, or the deck is gone, nothing opens.
  const shown = getVisibleExamWarningForExam(warning.examId, "behind_on_schedule", owner);
  const present = deck && shown && (await getCurrentBehindWarningToApply(deck, shown));
  if (present) review(deck, present);
}
