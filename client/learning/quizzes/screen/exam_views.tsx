/*
 * Draws what stands around the questions of a practice exam: the wait while they are written, the
 * notes when there are none or too few, the wait for grades, the mode switch and the row of dots.
 * Each view gets the exam or plain values from its caller and reports presses through callbacks,
 * so nothing here changes an exam. The little state there is concerns the screen only: when a wait
 * began, and how wide the surrounding header is. Times for the progress bars are estimates worked
 * out here, not progress reported by the work itself.
 */
import { type ReactElement, useState } from "react";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { ProgressBar, TenSecondProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { BreakpointWidths, useMediaQuery } from "#client/ui/hooks/breakpoints.ts";
import { usePolling } from "#client/ui/hooks/use_polling.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import { BookOpenTextIcon, ExamPadFilledIcon, StopwatchOutlineIcon } from "#client/ui/icons/icons.ts";
import { Env } from "#libs/shared/env.ts";
import { canBeWrittenAgain } from "../exam/exam_operations.ts";
import { unwrittenQuestionsOf } from "../exam/exam_progress.ts";

/** Nobody knows how long it will take: the bar comes near its end and never reaches it. */
function SessionQuizWaitProgressBar({ seconds }: { seconds: number }): ReactElement {
  // Kept from the first render on, because the initializer runs once per mount. A later change of
  // `seconds` is ignored, so the bar can't jump back halfway; mounting anew starts the wait from
  // zero.
  const [begun] = useState(() => ({ at: performance.now(), seconds }));
  // The clock counts in milliseconds and `waitProgress` in seconds, hence the division.
  const read = () => waitProgress((performance.now() - begun.at) / 1000, begun.seconds);
  // Without a value from the polling the bar stands at 0. The last argument is false in an
  // automated run.
  const percentage = usePolling(read, 100, !Env.app.isAutomatedRun) ?? 0;
  return <ProgressBar percentage={percentage} aria-label={translate("Progress")} />;
}

/** In percent, after so many seconds of work that is expected to take `expected` seconds. Never all of it. */
function waitProgress(elapsed: number, expected: number): number {
  // The bar runs evenly to 95 over twice the expected time, so work that is on time ends near the
  // middle. With 30 expected, `full` is 60: after 30 seconds it shows 47.5, after 60 it shows 95.
  const full = 2 * expected;
  // The check for zero keeps 0 / 0 from giving NaN when nothing is expected; such a wait goes
  // straight to the curve below and starts at 95.
  if (full > 0 && elapsed <= full) return (elapsed / full) * 95;
  // From 95 it creeps towards 99. At `elapsed === full` both formulas give 95, so there is no jump
  // between them. With 30 expected, 120 seconds give 95 + 4 * (1 - 1/e), about 97.5. The floor of
  // 20 keeps the divisor above zero and the curve slow after short estimates.
  return 95 + 4 * (1 - Math.exp(-(elapsed - full) / Math.max(full, 20)));
}

/**
 * The grey rows imitate a question with four choices and are hidden from screen readers, which
 * leaves the heading and the bar as the content of the status. Their widths serve as React keys
 * too, so no two may be equal.
 */
export function GeneratingPracticeExamView({ exam }: { exam: PracticeExam }): ReactElement {
  return (
    <div className="h-full overflow-y-auto zq-clr-background-secondary">
      {/* Where the first question will stand, below its row of dots. */}
      <div className="mx-auto max-w-[720px] px-4 pt-[92px] pb-10" role="status">
        <div className="rounded-lg border px-9 pt-7 pb-6 shadow-10 zq-clr-background-elevated">
          <div className="flex items-center gap-2 font-medium text-base">
            <ExamPadFilledIcon size={18} />
            {translate("Generating practice exam...")}
          </div>
          <div className="mt-4">
            <SessionQuizWaitProgressBar seconds={writingSeconds(exam)} />
          </div>
        </div>
        <div className="mt-8 flex animate-pulse flex-col gap-5 px-8" aria-hidden>
          <span className="h-[18px] w-[100px] rounded-xs zq-clr-background-tertiary" />
          {["60%", "45%", "70%", "50%"].map((width) => (
            <span key={width} className="flex items-center gap-3">
              <span className="size-[22px] shrink-0 rounded-full border" />
              <span className="h-3 rounded-xs zq-clr-background-tertiary" style={{ width }} />
            </span>
          ))}
        </div>
      </div>
    </div>
  );
}

/** Until the first questions can be answered. */
function writingSeconds({ generationOptions: { examStyle, questionStyles } }: PracticeExam): number {
  // An exam style outweighs the question styles, whatever they are. Without one, a single style
  // other than "recall" is enough for 30; a list of "recall" alone, an empty list and a missing
  // list all give 15.
  if (examStyle) return 60;
  return questionStyles?.some((style) => style !== "recall") ? 30 : 15;
}

interface EmptyPracticeExamViewProps {
  /** Why there is none. */
  reason?: string;
  /** Has the same questions written. */
  onTryAgain?(): void;
  onClose(): void;
}

/**
 * A given reason takes the place of the standard title, and the advice to generate a new exam is
 * then dropped, since it belongs to the standard case.
 */
export function EmptyPracticeExamView({ reason, onClose, onTryAgain }: EmptyPracticeExamViewProps): ReactElement {
  // Just one button is primary at a time: trying again if the caller offers it, otherwise going
  // back.
  const buttons = (
    <span className="flex gap-2">
      {onTryAgain && (
        <Button kind="primary" onClick={onTryAgain}>
          {translate("Try again")}
        </Button>
      )}
      <Button kind={onTryAgain ? "outline" : "primary"} onClick={onClose}>
        {translate("Go back")}
      </Button>
    </span>
  );
  return (
    <EmptyState
      icon={ExamPadFilledIcon}
      title={reason ?? translate("No questions in this practice exam yet")}
      action={buttons}
      className="pt-24"
    >
      {reason ? undefined : translate("Go back and generate a new practice exam.")}
    </EmptyState>
  );
}

interface UnwrittenQuestionsProps {
  exam: PracticeExam;
  /**
   * Called by both buttons below, "Try again" and "Write the rest". A caller that treats the two
   * cases differently has to look at the exam itself.
   */
  onWriteRest(): void;
}

/** Where the writing of an exam broke off. */
export function UnwrittenQuestions({ exam, onWriteRest }: UnwrittenQuestionsProps): ReactElement | null {
  // The result is also handed to the translation as its values, so it must keep the names
  // `written` and `wanted` that the sentence uses.
  const missing = unwrittenQuestionsOf(exam);
  if (!missing) return null;
  // Numbers are told only if a question count was selected; otherwise the sentence stays general.
  // An exam from a question PDF gets its button without being asked about in `canBeWrittenAgain`,
  // while for others that function decides whether there is a button at all.
  return (
    <div
      role="status"
      className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-lg border px-4 py-3 text-ui zq-clr-background-primary"
    >
      <p className="min-w-0 flex-1 basis-60">
        <strong className="font-semibold">
          {exam.generationOptions.selectedQuestionCount === undefined
            ? translate("Not all questions were written.")
            : translate("Only {{written, number}} of {{wanted, number}} questions were written.", missing)}
        </strong>{" "}
        <span className="zq-clr-content-secondary">{exam.generationError}</span>
      </p>
      {exam.fromQuestionPdf ? (
        <Button onClick={onWriteRest}>{translate("Try again")}</Button>
      ) : (
        canBeWrittenAgain(exam) && <Button onClick={onWriteRest}>{translate("Write the rest")}</Button>
      )}
    </div>
  );
}

/**
 * Three seconds are reckoned for each of the `count` answers, but at least ten in all: 2 answers
 * give 10, 5 give 15.
 */
export function GradingExamView({ count }: { count: number }): ReactElement {
  return (
    <div className="mx-auto flex max-w-[420px] flex-col items-center gap-2 px-6 pt-24 text-center" role="status">
      <ExamPadFilledIcon size={28} className="mb-2 animate-pulse zq-clr-content-accent" />
      <div className="font-semibold text-lg">{translate("Grading your exam...")}</div>
      <p className="text-ui zq-clr-content-secondary">
        {translate("We are grading your free response answers with AI.")}
      </p>
      <TenSecondProgressBar seconds={Math.max(10, 3 * count)} noWrapper className="mt-3" />
    </div>
  );
}

interface PracticeExamModeSwitcherProps {
  mode: "study" | "test";
  onModeChange(mode: "study" | "test"): void;
}

/** So wide is the window's bar when they stand in one row of it. */
const FOR_ALL_BUTTONS = 500;

export function PracticeExamModeSwitcher({ mode, onModeChange }: PracticeExamModeSwitcherProps): ReactElement {
  // State and not a ref, because finding the header has to cause a render that passes it to the
  // resize observer.
  const [bar, setBar] = useState<Element | null>(null);
  const [isBarNarrow, setBarNarrow] = useState(false);
  // The callback relies on running only while there is an element to observe. The comparison is
  // strict, so a bar of exactly 500 counts as wide enough.
  useResizeObserver(bar, () => setBarNarrow(bar!.clientWidth < FOR_ALL_BUTTONS));
  // Long labels need both a wide window and a wide bar, as the bar can be narrow in a wide window.
  // Outside a `header` no bar is found, `isBarNarrow` stays false and the window alone decides.
  const isWide = useMediaQuery(`(min-width: ${BreakpointWidths.md})`) && !isBarNarrow;
  return (
    <div className="w-max" ref={(element) => setBar(element?.closest("header") ?? null)}>
      <SegmentedControl
        theme="pill"
        aria-label={translate("Mode")}
        value={mode}
        onSelect={onModeChange}
        segments={[
          {
            value: "study",
            label: isWide ? translate("Study Mode") : translate("Study"),
            icon: <BookOpenTextIcon size={14} />,
            tooltip: translate(
              "Learn at your own pace. Answers are revealed immediately when you click, with options to get AI explanations.",
            ),
          },
          {
            value: "test",
            label: isWide ? translate("Test Mode") : translate("Test"),
            icon: <StopwatchOutlineIcon size={14} />,
            tooltip: translate(
              "Simulate a real test. Answer all questions first, then see your score and review results at the end.",
            ),
          },
        ]}
      />
    </div>
  );
}

/**
 * The flags don't exclude each other; `lookOfDot` settles which one shows.
 */
interface DotState {
  isSkipped: boolean;
  isAnswered: boolean;
  isLoading: boolean;
}

interface PracticeExamDotsProps {
  count: number;
  current: number;
  /**
   * Places count from 0 here and in `current` and `onGoTo`; only the texts add 1. With a count of
   * 5, place 0 is labelled "Question 1" and the counter reads "1 of 5".
   */
  stateOf(place: number): DotState;
  onGoTo(place: number): void;
}

/** A dot for each question, and the number of the one on screen. */
export function PracticeExamDots({ count, current, onGoTo, stateOf }: PracticeExamDotsProps): ReactElement {
  return (
    <div className="mb-4 flex items-center justify-between gap-4 px-9 text-ui zq-clr-content-secondary @max-[560px]:px-1">
      <div className="flex flex-wrap gap-0.5">
        {Array.from({ length: count }, (_, place) => (
          <PracticeExamAnswerDot
            // biome-ignore lint/suspicious/noArrayIndexKey: a dot is its place
            key={place}
            label={translate("Question {{number, number}}", { number: place + 1 })}
            isCurrent={place === current}
            {...stateOf(place)}
            onClick={() => onGoTo(place)}
          />
        ))}
      </div>
      <span className="shrink-0">
        {translate("<current>{{index, number}}</current> of {{total, number}}", {
          index: current + 1,
          total: count,
          // Draws what stands inside the `current` tag of the sentence, so the name here and the
          // tag in each translation must agree. This lets a translation put the number where its
          // grammar wants it.
          current: (text) => (
            <strong key="current" className="font-semibold zq-clr-content-primary">
              {text}
            </strong>
          ),
        })}
      </span>
    </div>
  );
}

interface PracticeExamAnswerDotProps extends DotState {
  label: string;
  isCurrent: boolean;
  onClick(): void;
}

/**
 * The button is larger than the dot it holds, and larger again for touch, so that it can be hit.
 * The stroke through a skipped dot is left out while loading, in step with the order in
 * `lookOfDot`.
 */
function PracticeExamAnswerDot({ label, onClick, ...state }: PracticeExamAnswerDotProps): ReactElement {
  return (
    <button
      type="button"
      aria-label={label}
      aria-current={state.isCurrent ? "step" : undefined}
      title={label}
      onClick={onClick}
      className="grid size-3.5 pointer-coarse:size-6 place-items-center rounded-full"
    >
      <span
        className={`relative block size-2 overflow-hidden rounded-full ${state.isCurrent ? "outline-1 outline-(--content-accent) outline-offset-2" : ""} ${lookOfDot(state)}`}
      >
        {state.isSkipped && !state.isLoading && (
          <span className="absolute top-1/2 left-1/2 h-px w-2.5 -translate-1/2 rotate-45 bg-(--content-secondary)" />
        )}
      </span>
    </button>
  );
}

/**
 * The order of the checks is the rule: loading covers skipped, and skipped covers answered. A
 * question that is both answered and skipped therefore gets the hollow dot.
 */
function lookOfDot({ isAnswered, isLoading, isSkipped }: DotState): string {
  if (isLoading) return "animate-pulse bg-(--content-accent)";
  if (isSkipped) return "border border-(--content-secondary)";
  return isAnswered ? "bg-(--content-secondary)" : "bg-(--border-strong)";
}
