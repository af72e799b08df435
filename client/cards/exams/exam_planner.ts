import type { ExamConfig } from "#client/records/exam_config.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import type {
  CatchUpOption,
  DailyGoalRangePlan,
  ExamPlanner,
  ExamPlanOptions,
  ExamScheduleInfo,
} from "./schedule_info.ts";

/** How to ask for plans from anywhere. They are worked out in `exam_plans.ts` and `goal_range.ts`, in the heavy worker. */

type PlanArguments = [deckId: string, owner: string, config: ExamConfig, options?: ExamPlanOptions];
const mayRepeat = { mayRepeat: true };

export const examPlanner: ExamPlanner = {
  schedule: registerHeavyFunction<
    [deckId: string, owner: string, config?: ExamConfig, options?: ExamPlanOptions],
    ExamScheduleInfo
  >("computeExamSchedulerScheduleReturnInfo", mayRepeat),
  fits: registerHeavyFunction<PlanArguments, boolean>("doesExamPlanFit", mayRepeat),
};

/** The range of cards a day that is proposed for an exam. Takes some seconds for thousands of cards. */
export const planCardsPerDay = registerHeavyFunction<PlanArguments, DailyGoalRangePlan>("planCardsPerDay", mayRepeat);

/** Ways to work off what was left undone within some days, after which fewer cards a day are enough. */
export const getCatchUpOptions = registerHeavyFunction<
  [deckId: string, owner: string, config: ExamConfig, range: DailyGoalRangePlan, options?: ExamPlanOptions],
  CatchUpOption[]
>("getExamCatchUpOptions", mayRepeat);

/** Nobody waits any more for what was asked for under this name. It fails, and the worker is free again. */
export const giveUpExamPlans = registerHeavyFunction<[askedBy: string], void>("giveUpExamPlans", {
  mayRepeat: true,
  atOnce: true,
});
