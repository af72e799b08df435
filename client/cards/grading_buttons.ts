import { isAccountWithFourGrades } from "#client/settings/account/account_facts.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Env } from "#libs/shared/env.ts";
import { goalSettings } from "./goals/goal_settings.ts";

interface GradedQueue {
  /** It practises all cards of a document. */
  subQueueAllMode: boolean;
  isCompactQueue: boolean;
}

/** Whether a queue offers four grades or two: forgot and remembered. Reactive. */
export function shouldShowFourGradeButtons({ isCompactQueue, subQueueAllMode }: GradedQueue): boolean {
  const onlyTwo = goalSettings.onlyTwoFlashcardButtons.get();
  if (onlyTwo === "always" || (onlyTwo === "in-practice-all" && subQueueAllMode)) return false;
  if (isCompactQueue && Env.mobile.isPhoneOrTablet) return true;
  return goalSettings.showFourButtons.get() ?? (Env.app.isAutomatedRun || isAccountWithFourGrades());
}

/** For all queues, also those that practise everything. */
export async function setShowFourGradingButtons(isFour: boolean): Promise<void> {
  await Promise.all([
    goalSettings.showFourButtons.set(isFour, NOT_FOR_UNDO),
    goalSettings.onlyTwoFlashcardButtons.set(isFour ? "never" : "always", NOT_FOR_UNDO),
    isFour && goalSettings.hasSeenMoreGradingsTooltip.set(true, NOT_FOR_UNDO),
  ]);
}
