/*
 * Asks for the current GPA, then for a goal, and then shows a chart that rises from one to the
 * other. `GpaGoalStep` owns the stage and both numbers, while the stages below it only display
 * values and call back. Each answer is written to the onboarding selection before the stage
 * changes, and the stages only move forward. Somebody without a GPA leaves from the first stage
 * and sees neither the goal nor the chart. The selection is written but not read back for the
 * numbers, so they start from their defaults whenever the component is mounted.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Slider } from "#client/ui/controls/slider.tsx";
import { MinusIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { OnboardingSlideText, OnboardingSlideTitle } from "./slide_parts.tsx";
import { HIGHEST_GPA, proposedGoal, roundGpa } from "./slide_rules.ts";

/**
 * The keys are also the type of `stage`, so a new stage cannot be added without an event for its
 * view.
 */
const viewEvents = {
  current: "SawPageGPAGoalCurrent_MobileV2",
  goal: "SawPageGPAGoalGoal_MobileV2",
  motivation: "SawPageGPAGoalMotivation_MobileV2",
};

/** Three questions in one page. Who comes back to it begins again. */
export function GpaGoalStep(): ReactElement {
  const step = useOnboardingStep();
  const [stage, setStage] = useState<keyof typeof viewEvents>("current");
  const [current, setCurrent] = useState(3);
  // Replaced by `proposedGoal` as soon as the first stage is submitted, so this number is not what
  // the goal stage opens with.
  const [goal, setGoal] = useState(3.5);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each stage
  useEffect(() => {
    // Runs on mounting and after each change of stage. `step` is left out of the dependencies
    // because a new object there would record the same view again.
    step.recordOnboardingPageSeen({ page: viewEvents[stage], specificTrackable: viewEvents[stage] });
  }, [stage]);

  const recordContinue = (specificTrackable: string) =>
    step.recordOnboardingButtonClick({ button: "Continue", page: viewEvents[stage], specificTrackable });
  const leave = () => {
    // With exactly one chosen flow there is nothing left to pick, so it starts at once. With none,
    // `only` is undefined, and with two or more `others` is not empty. Both cases go to the next
    // page.
    const [only, ...others] = step.selectionState.selectedFlows;
    if (only && others.length === 0) step.startOnboardingFlow(only);
    else step.advanceOnboardingPage();
  };

  if (stage === "current") {
    return (
      <CurrentGpaStage
        value={current}
        onChange={setCurrent}
        onSubmit={() => {
          step.updateSelectionState({ currentGpa: current });
          // The proposal is made from the number just submitted, and before the goal stage is
          // drawn, so that stage never shows the goal for another GPA.
          setGoal(proposedGoal(current));
          setStage("goal");
        }}
        onSkip={() => {
          // Both are set to null, so that numbers from an earlier visit to this page do not
          // outlast the answer that there is no GPA.
          step.updateSelectionState({ currentGpa: null, goalGpa: null });
          leave();
        }}
      />
    );
  }
  // The current GPA is passed as `min`, so the picker does not lead below it, and the chart that
  // follows has a rise to draw.
  if (stage === "goal") {
    return (
      <GoalGpaStage
        value={goal}
        min={current}
        onChange={setGoal}
        onContinue={() => {
          recordContinue("ClickedGPAGoalGoalContinue_MobileV2");
          step.updateSelectionState({ goalGpa: goal });
          setStage("motivation");
        }}
      />
    );
  }
  return (
    <GpaMotivationStage
      current={current}
      goal={goal}
      onContinue={() => {
        recordContinue("ClickedGPAGoalMotivationContinue_MobileV2");
        leave();
      }}
    />
  );
}

const large = "h-12 w-full text-base";

interface CurrentGpaStageProps {
  value: number;
  onChange(gpa: number): void;
  onSubmit(): void;
  onSkip(): void;
}

function CurrentGpaStage({ onChange, onSkip, onSubmit, value }: CurrentGpaStageProps): ReactElement {
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="What is your current GPA?" />
      <OnboardingSlideText>{translate("A guess will do. Only you can see it.")}</OnboardingSlideText>
      <GpaPicker value={value} min={0} onChange={onChange} />
      <Button kind="primary" size="large" className={large} onClick={onSubmit}>
        {translate("Continue")}
      </Button>
      <Button kind="quiet" size="large" className={large} onClick={onSkip}>
        {translate("I have no GPA")}
      </Button>
    </div>
  );
}

interface GoalGpaStageProps {
  value: number;
  min: number;
  onChange(gpa: number): void;
  onContinue(): void;
}

/**
 * `picker` gathers `value`, `min` and `onChange`, which are just the props of `GpaPicker`. A prop
 * added to this stage would be passed on too unless it is taken out here.
 */
function GoalGpaStage({ onContinue, ...picker }: GoalGpaStageProps): ReactElement {
  return (
    <div className="flex flex-col gap-3">
      <span className="font-medium text-ui zq-clr-content-accent">{translate("Personalizing your Kessaro...")}</span>
      <OnboardingSlideTitle text="What is your goal GPA?" />
      <GpaPicker {...picker} />
      <Button
        kind="primary"
        size="large"
        className={large}
        data-test="Onboarding GPA Goal Continue Button"
        onClick={onContinue}
      >
        {translate("Continue")}
      </Button>
    </div>
  );
}

interface GpaPickerProps {
  value: number;
  min: number;
  onChange(gpa: number): void;
}

function GpaPicker({ min, onChange, value }: GpaPickerProps): ReactElement {
  // Clamps first and rounds last. At 0 with a `min` of 0, the minus button works out -0.1, which
  // is raised to 0. Rounding matters because steps of a tenth are not exact in binary: 0.7 + 0.1
  // gives 0.7999999999999999. The slider keeps within the same bounds by itself, so its value is
  // only rounded.
  const change = (by: number) => onChange(roundGpa(Math.min(HIGHEST_GPA, Math.max(min, value + by))));
  return (
    <div className="my-auto flex flex-col items-center gap-10 py-10">
      <div className="flex items-center gap-8">
        <IconButton icon={MinusIcon} size="large" label={translate("Lower")} onClick={() => change(-0.1)} />
        <span className="w-[150px] text-center font-bold text-[72px] tabular-nums leading-none tracking-tight">
          {value.toFixed(1)}
        </span>
        <IconButton icon={PlusIcon} size="large" label={translate("Higher")} onClick={() => change(0.1)} />
      </div>
      <Slider
        aria-label={translate("GPA")}
        className="w-full"
        min={min}
        max={HIGHEST_GPA}
        step={0.1}
        value={value}
        onChange={(gpa) => onChange(roundGpa(gpa))}
      />
    </div>
  );
}

interface GpaMotivationStageProps {
  current: number;
  goal: number;
  onContinue(): void;
}

function GpaMotivationStage({ onContinue, ...gpas }: GpaMotivationStageProps): ReactElement {
  return (
    <div className="flex flex-col gap-3">
      <h1 className="font-bold text-[28px] leading-[34px] tracking-[-0.018em] zq-clr-content-accent">
        {translate("You took the first step!")}
      </h1>
      <OnboardingSlideText>
        {translate("With regular effort, Kessaro helps you achieve long-term progress.")}
      </OnboardingSlideText>
      <GpaProgressChart {...gpas} />
      <Button
        kind="primary"
        size="large"
        className={large}
        data-test="Onboarding GPA Motivation Continue Button"
        onClick={onContinue}
      >
        {translate("Continue")}
      </Button>
    </div>
  );
}

/** It rises as steeply as somebody wants to. */
function GpaProgressChart({ current, goal }: { current: number; goal: number }): ReactElement {
  // SVG counts y downwards, so a smaller `top` is a higher end. From 3.0 to 3.5 the rise is 30 +
  // 0.5 * 120 = 90, and `top` is 110. Equal numbers still rise by 30. A difference of 1 or more is
  // held at 150, so `top` does not go under 50 and the label above it stays inside the view box.
  const top = 200 - Math.min(150, 30 + (goal - current) * 120);
  // Starts at (20, 200) and ends at (322, top), which are also the centres of the two marks, so
  // they have to be moved together. The filled area reuses this string and closes it along the
  // base line at 230.
  const curve = `M20 200C130 196 170 ${top + 20} 322 ${top}`;
  return (
    <div className="relative my-auto py-6">
      <svg
        role="img"
        aria-label={translate("From {{current}} to {{goal}}", { current: current.toFixed(1), goal: goal.toFixed(1) })}
        viewBox="0 0 342 250"
        className="w-full"
      >
        <path d={`${curve}V230H20Z`} fill="var(--background-accent)" />
        <path d="M20 230H322" stroke="var(--border-strong)" />
        <path d={curve} fill="none" stroke="var(--content-accent)" strokeWidth="4" strokeLinecap="round" />
        <Mark x={20} y={200} label={current.toFixed(1)} anchor="start" />
        <Mark x={322} y={top} label={goal.toFixed(1)} anchor="end" />
      </svg>
      <div className="flex justify-between text-sm zq-clr-content-tertiary">
        <span>{translate("Today")}</span>
        <span>{translate("Your goal")}</span>
      </div>
    </div>
  );
}

/**
 * The label stands 18 units above the circle. `anchor` makes the text run inwards from either end,
 * because a label centred on x = 322 could cross the edge of the 342 wide view box.
 */
function Mark({ anchor, label, x, y }: { anchor: "start" | "end"; label: string; x: number; y: number }): ReactElement {
  return (
    <>
      <circle cx={x} cy={y} r="7" fill="var(--background-primary)" stroke="var(--content-accent)" strokeWidth="4" />
      <text x={x} y={y - 18} textAnchor={anchor} fontSize="22" fontWeight="700" fill="var(--content-primary)">
        {label}
      </text>
    </>
  );
}
