/*
 * Lays out one page between a header and its buttons, and hands the step to everything inside by
 * context. The definition and the step's routing state together decide which page it is; nothing
 * here remembers a place, so moving on means that the owner passes in another step. Slides and
 * buttons read the same step through useOnboardingStep, which is why they have to be rendered
 * inside the provider. Back and Skip go straight to the owner's callbacks instead.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ArrowLeftIcon, CheckIcon } from "#client/ui/icons/icons.ts";
import { GENERAL_FLOW, getOnboardingPageKey } from "./onboarding_flow.ts";
import {
  type OnboardingAction,
  type OnboardingPage,
  type OnboardingStep,
  OnboardingStepContext,
  type PhoneOnboardingDefinition,
  useOnboardingStep,
} from "./onboarding_step.ts";
import { tint } from "./pictures/sketch_parts.tsx";

interface OnboardingFrameProps {
  definition: PhoneOnboardingDefinition;
  step: OnboardingStep;
  onBack(): void;
  onSkip(): void;
}

/** One page on the whole screen, with the ways back, on and out. */
export function OnboardingFrame({ definition, onBack, onSkip, step }: OnboardingFrameProps): ReactElement {
  // The place has to exist in the definition, as both lookups below go unchecked. Back depends on
  // flowProgress alone, so the first page of a topic offers no way back into the flow before it.
  const { flow, flowProgress } = step.routingState;
  const { pages } = definition.flows[flow ?? GENERAL_FLOW]!;
  const page = pages[flowProgress]!;
  return (
    <OnboardingStepContext value={step}>
      <div className="relative isolate flex h-full flex-col overflow-hidden pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)] zq-clr-background-primary">
        {flow === null && flowProgress === 0 && <FirstLight />}
        <header className="mx-auto flex h-14 w-full max-w-[480px] shrink-0 items-center gap-3 px-4">
          <span className="w-11">
            {flowProgress > 0 && (
              <IconButton icon={ArrowLeftIcon} size="large" label={translate("Back")} onClick={onBack} />
            )}
          </span>
          <span className="flex flex-1 gap-1.5">
            {flow !== null && <Progress done={flowProgress} of={pages.length} />}
          </span>
          <Button kind="quiet" onClick={onSkip}>
            {translate("Skip")}
          </Button>
        </header>
        <main className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden">
          <div className="mx-auto flex min-h-full w-full max-w-[480px] flex-col px-6 pt-2 pb-6 [&>*]:flex-1">
            <page.component />
          </div>
        </main>
        <ActionBar key={getOnboardingPageKey({ ...page, ...step.routingState })} page={page} />
      </div>
    </OnboardingStepContext>
  );
}

/** Behind the first page that anybody sees. */
function FirstLight(): ReactElement {
  // Sits behind the content by -z-10. The `isolate` on the frame keeps that within the frame, or
  // the light could slip behind the frame's own background.
  const background = `radial-gradient(90% 100% at 50% 0%, ${tint("blue", 26)}, transparent)`;
  return <div aria-hidden className="absolute inset-x-0 top-0 -z-10 h-72" style={{ background }} />;
}

/**
 * `done` counts from 0 and includes the current page: with done 1 of 5, two bars are filled and
 * the value read out is 2.
 */
function Progress({ done, of }: { done: number; of: number }): ReactElement {
  return (
    <span
      role="progressbar"
      aria-label={translate("Progress")}
      aria-valuemin={1}
      aria-valuemax={of}
      aria-valuenow={done + 1}
      className="flex flex-1 gap-1.5"
    >
      {Array.from({ length: of }, (_, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: a place is all that each has
          key={index}
          className={`h-1 flex-1 rounded-full transition-colors ${index <= done ? "bg-(--content-accent)" : "bg-(--border)"}`}
        />
      ))}
    </span>
  );
}

function ActionBar({ page: { actions, combineActionsIntoRow } }: { page: OnboardingPage }): ReactElement | null {
  // Pages without actions lead on by something inside the slide, and get no empty footer.
  if (!actions) return null;
  return (
    <footer
      className={`mx-auto flex w-full max-w-[480px] shrink-0 gap-2 px-6 pt-2 pb-6 ${combineActionsIntoRow ? "[&>*]:flex-1" : "flex-col"}`}
    >
      {actions.map((action) => (
        <ActionButton key={action.label} action={action} />
      ))}
    </footer>
  );
}

/**
 * Keeps its own done state. ActionBar is keyed by page, so a button with the same label on the
 * next page, such as Continue, starts afresh instead of staying disabled.
 */
function ActionButton({ action }: { action: OnboardingAction }): ReactElement {
  const step = useOnboardingStep();
  const [isDone, setDone] = useState(false);
  const { isLoading, run } = useAsyncAction(async () => {
    // Some write letters.
    if (step.isPreview) return;
    // Recorded before the action runs, so a press counts even when the action fails.
    step.recordOnboardingButtonClick({ button: action.label, specificTrackable: action.trackable });
    // Only an exact true finishes the button: it is then disabled, with a check and its doneLabel
    // if there is one. Continue answers undefined and stays usable. The wait also covers an action
    // that returns a promise, such as leaving after the last page.
    setDone((await action.run(step)) === true);
  });
  return (
    <Button
      kind={action.isQuiet ? "quiet" : "primary"}
      size="large"
      className="h-12 text-base"
      isLoading={isLoading}
      disabled={isDone}
      startEnhancer={isDone ? CheckIcon : undefined}
      onClick={() => void run()}
    >
      {translate((isDone && action.doneLabel) || action.label)}
    </Button>
  );
}
