/*
 * Shows the outcome of a quiz: the tutor's line, the topics that went well or badly, and buttons
 * for what comes next. The card fetches nothing; its state follows from the props, and a missing
 * `zibbyLine` means that the line is still being written. A quiz with too few questions skips both
 * the waiting and the topics. The two buttons that start something long share one guard, so only
 * one of them can run at a time.
 */
import { type ReactElement, type ReactNode, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CheckIcon, CloseIcon, ExamPadFilledIcon, WhiteboardIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";

interface SessionQuizRecapCardProps {
  /** What the tutor says. Nothing while it is being written. */
  zibbyLine?: string;
  /** Too few questions to say anything of a topic. */
  tooShort: boolean;
  allCorrect: boolean;
  /**
   * Those fixed on the follow-up are listed here too, with a note behind the name.
   */
  mastered: readonly { name: string; fixedOnFollowUp: boolean }[];
  missed: readonly string[];
  /** Its first button is what is to be done next. */
  isMain: boolean;
  masteryCard?: ReactNode;
  /** More buttons. */
  children?: ReactNode;
  /**
   * Without it, the heading about practicing what was missed goes as well as the button.
   */
  onTargetedLesson?(): Promise<void>;
  /**
   * While it is there, its button is the primary one of a main card, and the lesson gets that
   * place only without it.
   */
  onAnotherQuiz?(): Promise<void>;
  /**
   * Replaces the usual label and also takes away the icon.
   */
  anotherQuizLabel?: string;
  onDone(): void;
  doneLabel: string;
  hideDone?: boolean;
}

/**
 * Wraps a handler so that the click is counted under this card.
 */
const count = (label: string, handler: () => void) => trackClick("quiz", "SessionQuizRecapCard", label, handler);

/** How the quiz went by topics, and what to do next. */
export function SessionQuizRecapCard(props: SessionQuizRecapCardProps): ReactElement {
  const { isMain, mastered, missed, onAnotherQuiz, onTargetedLesson, tooShort, zibbyLine } = props;
  // With too few questions a fixed text stands in for the line, so there is nothing to wait for.
  const isWaiting = zibbyLine === undefined && !tooShort;
  // Says which button shows that it is loading; the other one is disabled meanwhile.
  const [running, setRunning] = useState<"quiz" | "lesson">();
  // State changes only with the next render, and a second click may come before that. The ref is
  // set at once and stops it.
  const isRunning = useRef(false);
  const run = async (kind: "quiz" | "lesson", action: () => Promise<void>) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setRunning(kind);
    try {
      // The `finally` frees the buttons also when the action fails, so that it can be tried again.
      // The error itself is not caught here.
      await action();
    } finally {
      isRunning.current = false;
      setRunning(undefined);
    }
  };
  // The trophy comes before the thinking pose, so a quiz with all answers right shows it even
  // while the line is being written. The grey bars stand in two columns, as the topics will. The
  // row of buttons hides itself when it is empty, which happens when `hideDone` is set and no
  // other button is given.
  return (
    <section className="mt-7 border-t pt-6">
      <div className="flex items-center gap-4">
        <GraduationCapMascot
          pose={props.allCorrect ? "trophy" : isWaiting ? "thinking" : "hello"}
          size={56}
          decorative
        />
        <p role="status" className="min-w-0 flex-1 text-base">
          {tooShort
            ? translate("Too few questions to call anything mastered yet. A few more will tell us.")
            : (zibbyLine ?? translate("Sorting your answers by topic…"))}
        </p>
      </div>
      {!tooShort && (isWaiting || mastered.length > 0 || missed.length > 0) && (
        <div className="mt-4 grid grid-cols-[repeat(auto-fit,minmax(260px,1fr))] gap-10 gap-y-5">
          {isWaiting ? (
            ["left", "right"].map((side) => (
              <div key={side} aria-hidden className="flex animate-pulse flex-col gap-2.5">
                {["70%", "50%", "60%"].map((width) => (
                  <span key={width} className="h-3 rounded-xs zq-clr-background-tertiary" style={{ width }} />
                ))}
              </div>
            ))
          ) : (
            <>
              <Topics
                title={translate("What you've mastered")}
                isGood
                names={mastered.map(({ fixedOnFollowUp, name }) =>
                  fixedOnFollowUp ? translate("{{topic}} (fixed on the follow-up)", { topic: name }) : name,
                )}
              />
              <Topics title={translate("What you got wrong")} names={missed} />
            </>
          )}
        </div>
      )}
      {props.masteryCard}
      {onTargetedLesson && (
        <h3 className="mt-6 font-semibold text-ui">{translate("Next: practice what you missed")}</h3>
      )}
      <div className="mt-3 flex flex-wrap gap-2 empty:hidden">
        {onAnotherQuiz && (
          <Button
            kind={isMain ? "primary" : "outline"}
            startEnhancer={props.anotherQuizLabel ? undefined : ExamPadFilledIcon}
            isLoading={running === "quiz"}
            disabled={running === "lesson"}
            onClick={count("Session Quiz Another Quiz", () => void run("quiz", onAnotherQuiz))}
          >
            {props.anotherQuizLabel ?? translate("Do another targeted quiz")}
          </Button>
        )}
        {onTargetedLesson && (
          <Button
            kind={isMain && !onAnotherQuiz ? "primary" : "outline"}
            startEnhancer={WhiteboardIcon}
            isLoading={running === "lesson"}
            disabled={running === "quiz"}
            onClick={count("Session Quiz Targeted Lesson", () => void run("lesson", onTargetedLesson))}
          >
            {translate("Do targeted tutoring session")}
          </Button>
        )}
        {props.children}
        {!props.hideDone && (
          <Button kind="quiet" onClick={count("Session Quiz Done", props.onDone)}>
            {props.doneLabel}
          </Button>
        )}
      </div>
    </section>
  );
}

/**
 * One column of topics, in the colour and with the icon of success or of failure.
 */
function Topics({ title, names, isGood }: { title: string; names: readonly string[]; isGood?: boolean }) {
  // An empty list leaves out its title too, and the grid gives the room to the other column.
  if (names.length === 0) return null;
  const Icon = isGood ? CheckIcon : CloseIcon;
  return (
    <div>
      <div className={`mb-1 font-semibold text-sm ${isGood ? "zq-clr-content-success" : "zq-clr-content-danger"}`}>
        {title}
      </div>
      {names.map((name) => (
        <div key={name} className="flex min-h-7 items-center gap-2 text-ui">
          <Icon size={14} className={isGood ? "zq-clr-content-success" : "zq-clr-content-danger"} />
          {name}
        </div>
      ))}
    </div>
  );
}
