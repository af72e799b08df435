/*
 * Runs the interactive onboarding one page at a time. A flow made on mount holds the state; the
 * component reads it through hooks and hands the flow to the current page, whose buttons call back
 * into it. The page's place in the computed order decides the progress and whether there is a way
 * back. A problem in the flow is shown instead of the page.
 */
import { type ReactElement, useEffect, useState } from "react";
import { LessonBarPlace } from "#client/learning/lessons/player/lesson_bar_place.tsx";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { isInExperiment } from "#client/settings/experiments/experiments.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { FailurePanel, OnboardingStepBoundary } from "../failure_panel.tsx";
import { skipOnboarding } from "../leaving.ts";
import { getPreselectedOnboardingKind } from "../onboarding_kind.ts";
import { OnboardingPageFrame } from "../page_frame.tsx";
import { InteractiveOnboardingFlow } from "./flow.ts";
import { onboardingPageOrder } from "./page_order.ts";
import { pageViews } from "./pages.tsx";

const DEMO_FIRST = ExperimentKeys.Oct2026InteractiveLearnShortZibbyDemoFirstOnboarding;

const isLessonFirst = () => getPreselectedOnboardingKind() === "default" && isInExperiment(DEMO_FIRST);

/** A short survey, a first lesson, and the way into one's own notes. */
export function InteractiveOnboarding(): ReactElement {
  // Made once per mount, with the experiment read outside reactive tracking, so the order cannot
  // switch between lesson first and PDF first halfway through.
  const [flow] = useState(() => new InteractiveOnboardingFlow(Tracker.nonreactive(isLessonFirst)));
  const state = flow.state.useHook();
  const isBusy = flow.isBusy.useHook();
  const problem = flow.problem.useHook();
  const { page } = state;
  useEffect(() => () => flow.close(), [flow]);
  useEffect(() => {
    void recordUsage("InteractiveOnboardingPageShown", { page });
  }, [page]);

  // Worked out on each render, because answers add and remove pages. With no answers yet there are
  // 11 pages, so `upload` at place 1 shows 2/11.
  const order = onboardingPageOrder(state, flow.demoFirst);
  const place = order.indexOf(page);
  // Three page ids share one component, so the `key` below is what gives each of them a fresh
  // mount and fresh local state.
  const Page = pageViews[page];
  // With a problem the lesson loses its full-bleed look, so the failure panel gets the usual
  // progress and way back.
  const isLesson = page === "lesson" && !problem;
  const skipPage = () => flow.skipCurrentPage();
  return (
    <OnboardingPageFrame
      // The lesson shows its own.
      progress={isLesson ? undefined : (place + 1) / order.length}
      onBack={place > 0 && !isBusy && !isLesson ? () => flow.goBack() : undefined}
      onSkip={() => skipOnboarding(page)}
      isFullBleed={isLesson}
      controls={isLesson && <LessonBarPlace />}
    >
      {problem ? (
        <FailurePanel {...problem} onSkip={skipPage} />
      ) : (
        <OnboardingStepBoundary step={page} resetKey={page} onSkip={skipPage}>
          <Page key={page} flow={flow} state={state} isBusy={isBusy} />
        </OnboardingStepBoundary>
      )}
    </OnboardingPageFrame>
  );
}
