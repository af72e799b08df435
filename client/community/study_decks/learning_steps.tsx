/*
 * Shows the three steps of learning a deck in several places: as cards on the deck's page, as a
 * short introduction in a popup, and as a pointer to what follows a finished step. They all draw
 * on one ordered list, whose positions give the step numbers and decide what comes next. The cards
 * also combine each step with the progress of a saved deck. Opening a step is left to the caller
 * through `onOpen`.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import {
  ArrowUpRightIcon,
  BookOpenTextIcon,
  CheckIcon,
  LayersIcon,
  LearnPdfReviewQuizIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import type { DeckProgress } from "./deck_progress.tsx";

/**
 * These ids are passed to `onOpen` and matched against the recommended step. Their order here
 * means nothing; that of `learningSteps` counts.
 */
export type Step = "flashcards" | "quiz" | "summary";

/**
 * The texts are translated when `learningSteps` is called, which is why the list is built by a
 * function at each render and is no constant.
 */
interface StepLook {
  id: Step;
  icon: Icon;
  /**
   * Class names for the icon, not a bare colour value.
   */
  colour: string;
  label: string;
  description: string;
  /** On the button that leads there. */
  action: string;
}

/** The way through a deck. */
export const learningSteps = (): readonly StepLook[] => [
  {
    id: "summary",
    icon: BookOpenTextIcon,
    colour: "zq-clr-content-accent",
    label: translate("Summary"),
    description: translate("Read a focused overview of key concepts"),
    action: translate("Start with Summary"),
  },
  {
    id: "flashcards",
    icon: LayersIcon,
    colour: "text-[#7c4dd8]",
    label: translate("Flashcards"),
    description: translate("Practice with spaced-repetition cards"),
    action: translate("Practice"),
  },
  {
    id: "quiz",
    icon: LearnPdfReviewQuizIcon,
    colour: "text-(--success)",
    label: translate("Quiz"),
    description: translate("Test your understanding with a quiz"),
    action: translate("Take Quiz"),
  },
];

interface StepCardsProps {
  /** Of a saved deck. */
  progress: DeckProgress | undefined;
  onOpen(step: Step): void;
}

/** Side by side where there is room. The one that comes next stands out. */
export function StepCards({ onOpen, progress }: StepCardsProps): ReactElement {
  // A deck without progress is treated like one where reading comes first, so Summary gets the
  // primary button.
  const recommended = progress ? progress.progress.recommended : "read";
  // Progress calls the first step "read" while its id here is "summary". Without this mapping no
  // card would stand out for it; "quiz", for example, passes through unchanged.
  const next = recommended === "read" ? "summary" : recommended;
  return (
    <ol className="mt-8 grid gap-6 border-b pb-8 @2xl:grid-cols-3">
      {learningSteps().map(({ action, colour, description, icon: StepIcon, id, label }, index) => {
        // Undefined without progress or for a step not begun. The line below the description is
        // then still drawn but empty, with neither tick nor text.
        const state = progress && stateOfStep(id, progress);
        return (
          <li key={id} className="flex flex-col items-start">
            <StepIcon size={24} className={colour} />
            <span className="mt-4 text-sm zq-clr-content-secondary">
              {translate("Step {{step,number}}", { step: index + 1 })}
            </span>
            <h2 className="font-semibold text-lg">{label}</h2>
            <p className="mt-0.5 text-ui zq-clr-content-secondary">{description}</p>
            <p className="mt-1 mb-4 flex flex-1 items-start gap-1.5 text-sm zq-clr-content-secondary">
              {state?.isDone && <CheckIcon size={14} className="mt-0.5 text-(--success)" />}
              {state?.text}
            </p>
            <Button kind={id === next ? "primary" : undefined} onClick={() => onOpen(id)}>
              {action}
            </Button>
          </li>
        );
      })}
    </ol>
  );
}

/** Nothing for one that nobody has begun. */
function stateOfStep(
  step: Step,
  { counts, quiz, section }: DeckProgress,
): { text: string; isDone: boolean } | undefined {
  // Covers each member of `Step`, so the function needs no return after it. A new step needs its
  // own case here.
  switch (step) {
    case "summary":
      // Having opened the text is enough to count as read.
      return section.progress.didOpenRead ? { text: translate("Read"), isDone: true } : undefined;
    case "flashcards":
      // Has to come before the check for due cards: a deck with no cards also has none due, and
      // would otherwise be ticked as done.
      if (!counts?.total) return undefined;
      // Done only for the moment: the tick goes away again once a card falls due.
      if (counts.due === 0) return { text: translate("Nothing due now"), isDone: true };
      // One due card has a text of its own because the other always says "cards". With 12 cards of
      // which 5 are due, it reads "5 cards due" without a tick.
      return {
        text:
          counts.due === 1 ? translate("1 card due") : translate("{{count, number}} cards due", { count: counts.due }),
        isDone: false,
      };
    case "quiz": {
      // Covers both a missing quiz and one where no question is answered yet.
      if (!quiz?.finishedQuestions) return undefined;
      // The tick follows the quiz's own `finished` flag and is not worked out from the numbers.
      // With 3 of 10 answered and the flag unset, the text is "3 of 10 answered" and there is no
      // tick.
      const { finished: isDone, finishedQuestions: done, totalQuestions: total } = quiz;
      return { text: translate("{{done, number}} of {{total, number}} answered", { done, total }), isDone };
    }
  }
}

/** For who wonders how to go about it. */
export function openSpeedLearnIntroduction(onOpen: (step: Step) => void): void {
  // Waits for the popup to close before the step opens, so the two don't overlap. The component
  // inside gets this wrapper and knows nothing of the popup.
  const go = async (step: Step) => {
    await closePopup();
    onOpen(step);
  };
  setPopupContent(<SpeedLearnIntroduction onOpen={(step) => void go(step)} />, {
    title: translate("Speed-learn this topic"),
    size: "sm",
  });
}

function SpeedLearnIntroduction({ onOpen }: { onOpen(step: Step): void }): ReactElement {
  // The large button takes its icon and words from the first entry but opens "summary" by name. If
  // another step is put first, that name has to change with it.
  const steps = learningSteps();
  return (
    <div className="flex flex-col gap-4">
      <p className="text-ui zq-clr-content-secondary">
        {translate("3 steps, 10–20 minutes. The fastest way to actually remember.")}
      </p>
      <ol className="-mx-2 flex flex-col">
        {steps.map(({ colour, description, icon: StepIcon, id, label }, index) => (
          <li key={id}>
            <button
              type="button"
              className="flex w-full items-center gap-3 rounded-md px-2 py-2 text-start hover:zq-clr-background-secondary"
              onClick={() => onOpen(id)}
            >
              <StepIcon size={20} className={`shrink-0 ${colour}`} />
              <span>
                <span className="block font-medium text-ui">
                  {translate("Step {{step,number}}", { step: index + 1 })} · {label}
                </span>
                <span className="block text-sm zq-clr-content-secondary">{description}</span>
              </span>
            </button>
          </li>
        ))}
      </ol>
      <Button kind="primary" size="large" startEnhancer={steps[0]!.icon} onClick={() => onOpen("summary")}>
        {steps[0]!.action}
      </Button>
    </div>
  );
}

/** At the end of every step but the last. */
export function CommunityV2StudyDeckGoNextWidget({
  after,
  onOpen,
}: {
  /**
   * The step that the reader is in now, not the one to be offered.
   */
  after: Step;
  onOpen(step: Step): void;
}): ReactElement | null {
  const steps = learningSteps();
  // After "summary" at 0 comes entry 1, the flashcards. After "quiz" at 2, entry 3 doesn't exist,
  // and the widget draws nothing.
  const next = steps[steps.findIndex(({ id }) => id === after) + 1];
  if (!next) return null;
  const { colour, description, icon: StepIcon, id, label } = next;
  return (
    <section className="mt-10 border-t pt-4">
      <h2 className="font-semibold text-sm">{translate("Next Step")}</h2>
      <button
        type="button"
        onClick={() => onOpen(id)}
        className="mt-2 flex w-full items-center gap-4 rounded-md border px-4 py-3 text-start hover:zq-clr-background-secondary"
      >
        <StepIcon size={24} className={colour} />
        <span className="min-w-0 flex-1">
          <span className="block font-semibold text-base">{label}</span>
          <span className="block text-ui zq-clr-content-secondary">{description}</span>
        </span>
        <ArrowUpRightIcon size={20} className="zq-clr-content-tertiary" />
      </button>
    </section>
  );
}
