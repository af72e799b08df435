import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import type { PracticeScopeKey } from "./daily_goal_record.ts";

/** An answer that was given and is not counted yet. */
export interface SubmittedDailyGoalAction {
  /** Not when it learns a card that was made to be learnt first. */
  countsTowardDailyGoal: boolean;
  practiceScopeKey: PracticeScopeKey;
}

/** By knowledge base. In this window only. */
const pendingDailyGoalActions = new ReactiveMap<string, readonly SubmittedDailyGoalAction[]>("pendingDailyGoalActions");

export interface PendingAnswer {
  /** Once the decks of the card are known. */
  moveTo(practiceScopeKey: PracticeScopeKey): void;
  /** When it is counted or given up. May be called again. */
  end(): void;
}

/** Shows the answer in the goal at once. It begins as "other", which fills every part but those of exams. */
export function noteDailyGoalActionSubmitted(owner: string, countsTowardDailyGoal: boolean): PendingAnswer {
  let shown: SubmittedDailyGoalAction | undefined;
  const show = (action: SubmittedDailyGoalAction | undefined) => {
    const others = (pendingDailyGoalActions.getNonReactive(owner) ?? []).filter((each) => each !== shown);
    shown = action;
    pendingDailyGoalActions.set(owner, action ? [...others, action] : others);
  };
  show({ countsTowardDailyGoal, practiceScopeKey: "other" });
  return {
    moveTo: (practiceScopeKey) => shown && show({ countsTowardDailyGoal, practiceScopeKey }),
    end: () => shown && show(undefined),
  };
}

/** Reactive. */
export function getPendingAnswers(knowledgeBaseId: string): readonly SubmittedDailyGoalAction[] {
  return pendingDailyGoalActions.get(knowledgeBaseId) ?? [];
}
