/*
 * Keeps the timer of a learning session in the top bar on pages other than those in
 * `PAGES_WITH_TIMER`; its code is loaded separately.
 */
import type { ReactElement } from "react";
import { interactiveLearnPomodoro } from "#client/courses/timer/timer_settings.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { router } from "../routes/page_router.ts";

const TopBarPomodoro = lazyComponent(
  async () => (await import("#client/courses/timer/top_bar_pomodoro.tsx")).TopBarPomodoro,
  null,
);
const PAGES_WITH_TIMER = ["Next.home", "Next.learningSession", "Next.startLearningSession"];

/** Wherever the user goes while the time runs. */
export function RunningStudyTimer(): ReactElement | null {
  // A route without a name becomes "", which is not in the list, so the timer shows there.
  const isShown = useReactive(
    () => !!interactiveLearnPomodoro.get()?.session && !PAGES_WITH_TIMER.includes(router.current().name ?? ""),
    [],
    "RunningStudyTimer",
  );
  return isShown ? <TopBarPomodoro /> : null;
}
