import { goalSettings } from "./goals/goal_settings.ts";

/** Whether a queue offers four grades or two: forgot and remembered. Reactive. */
export function shouldShowFourGradeButtons({ subQueueAllMode }: { subQueueAllMode: boolean }): boolean {
  const onlyTwo = goalSettings.onlyTwoFlashcardButtons.get();
  if (onlyTwo === "always" || (onlyTwo === "in-practice-all" && subQueueAllMode)) return false;
  return goalSettings.showFourButtons.get() ?? true;
}
