import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import type { PracticeScopeKey } from "./daily_goal_record.ts";

/** An answer that was given and is not counted yet. */
export interface SubmittedDailyGoalAction {
  /** Not when it learns a card that was made to be learnt first. */
  countsTowardDailyGoal: boolean;
  practiceScopeKey: PracticeScopeKey;
  /** The card, if it was one of today's and is done with. */
  doneCardId?: string;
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
export function noteDailyGoalActionSubmitted(
  owner: string,
  action: Omit<SubmittedDailyGoalAction, "practiceScopeKey">,
): PendingAnswer {
  let shown: SubmittedDailyGoalAction | undefined;
  const show = (next: SubmittedDailyGoalAction | undefined) => {
    const others = (pendingDailyGoalActions.getNonReactive(owner) ?? []).filter((each) => each !== shown);
    shown = next;
    pendingDailyGoalActions.set(owner, next ? [...others, next] : others);
  };
  show({ ...action, practiceScopeKey: "other" });
  return {
    moveTo: (practiceScopeKey) => shown && show({ ...action, practiceScopeKey }),
    end: () => shown && show(undefined),
  };
}

/** Reactive. */
export function getPendingAnswers(knowledgeBaseId: string): readonly SubmittedDailyGoalAction[] {
  return pendingDailyGoalActions.get(knowledgeBaseId) ?? [];
}
