/*
 * Takes a typed answer to a question and, once it is settled, shows it back with its grade and the
 * sample answer. The text, the grade and the stage are all held by the caller; typing and
 * submitting go up through callbacks and come back as new props. From these props the bar works
 * out whether the answer is still editable, being graded or solved, and picks the parts to draw.
 * Submitting exists in study mode only, by the button or by a key in the field.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useRef } from "react";
import type { FreeResponseGrade } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon, CheckCircleActiveIcon } from "#client/ui/icons/icons.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { QuestionText, StudentText } from "../questions/question_text.tsx";

interface FreeResponseAnswerBarProps {
  question: NormalizedExamQuestion;
  mode: "study" | "test";
  answerText: string;
  isAnswerRevealed: boolean;
  isFinished: boolean;
  isGrading: boolean;
  /** That of these words. */
  grade?: FreeResponseGrade;
  /** Nobody could judge it yet. */
  isUngraded?: boolean;
  onGradeAgain?(): void;
  onAnswerChange(text: string): void;
  /**
   * One callback for both meanings of the button. It is passed no text, so the caller tells a
   * submission from giving up by the answer it holds.
   */
  onSubmitOrGiveUp(): void;
  /** Enter alone submits; else it makes a new line. */
  enterSubmits?: boolean;
  /** The text is typed elsewhere, and only shown back here. */
  answerInBar?: boolean;
}

/** Reading aloud passes over these. */
const notRead = { "data-read-aloud": "skip" };

/** Where a question is answered in one's own words, and what becomes of the answer. */
export function FreeResponseAnswerBar(props: FreeResponseAnswerBarProps): ReactElement {
  const { answerText, grade, isAnswerRevealed, isFinished, isGrading, mode, question } = props;
  // In study mode only revealing shows the solution, even if the exam is finished. In a test,
  // finishing is enough.
  const isSolutionShown = isAnswerRevealed || (mode === "test" && isFinished);
  // Spaces and line breaks alone count as no answer: the button then says "Give up", and the
  // locked view "No answer".
  const hasText = answerText.trim() !== "";
  // Guards the key in the field. It is false throughout a test, where Enter is left to make new
  // lines.
  const canSubmit = mode === "study" && !isAnswerRevealed && !isGrading;
  // The field also gives way to fixed text during grading, so the words can't change while they
  // are being judged.
  const isLocked = isGrading || isSolutionShown;
  // With `answerInBar` neither field nor button is drawn, but the locked answer, the grade and the
  // solution still are. The button stays during grading, to show that it is loading, and goes when
  // the answer is revealed.
  return (
    <div className="flex flex-col gap-4">
      {isLocked ? (
        <div {...notRead}>
          <div className="font-medium text-ui zq-clr-content-secondary">{translate("Your answer")}</div>
          {hasText ? <StudentText className="text-base">{answerText}</StudentText> : translate("No answer")}
        </div>
      ) : (
        !props.answerInBar && <AnswerField {...props} canSubmit={canSubmit} />
      )}
      {mode === "study" && !isAnswerRevealed && !props.answerInBar && (
        <div>
          <Button
            kind={hasText ? "primary" : "outline"}
            isLoading={isGrading}
            shortcut={props.enterSubmits ? "Enter" : "Mod+Enter"}
            onClick={props.onSubmitOrGiveUp}
          >
            {hasText ? translate("Submit") : translate("Give up")}
          </Button>
        </div>
      )}
      {isGrading && (
        <div role="status" className="text-ui zq-clr-content-secondary" {...notRead}>
          {translate("Grading with AI...")}
        </div>
      )}
      {isSolutionShown && grade && <GradeBox grade={grade} />}
      {isSolutionShown && props.isUngraded && !isGrading && <UngradedBox onGradeAgain={props.onGradeAgain} />}
      {isSolutionShown && (
        <div>
          <div className="font-medium text-ui zq-clr-content-secondary" {...notRead}>
            {translate("Correct answer")}
          </div>
          <QuestionText className="text-base">{question.sampleAnswer}</QuestionText>
        </div>
      )}
    </div>
  );
}

interface AnswerFieldProps extends FreeResponseAnswerBarProps {
  canSubmit: boolean;
}

function AnswerField({ canSubmit, ...props }: AnswerFieldProps): ReactElement {
  const { answerText, enterSubmits = false, mode, onAnswerChange, onSubmitOrGiveUp, question } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: also for another question, and after a press on the other mode
  useEffect(() => {
    // Runs on mount, on a new question and on a change of mode. The check comes first so that
    // focus isn't pulled away from something else being written; on other renders focus is left
    // alone.
    if (!isWritingOutside(field.current)) field.current?.focus();
  }, [question.id, mode]);
  const onKeyDown = (event: KeyboardEvent) => {
    // `isComposing` is read from the native event, since React's own keyboard event doesn't carry
    // it.
    const { ctrlKey, key, metaKey, nativeEvent, shiftKey } = event;
    // With `enterSubmits`, Shift+Enter still makes a new line, and an Enter that only confirms a
    // composed character, as in Japanese input, doesn't send the answer. Without it, Ctrl or Cmd
    // must be held.
    const submits = enterSubmits ? !shiftKey && !nativeEvent.isComposing : ctrlKey || metaKey;
    // Leaving before `preventDefault` lets the text area handle every key that doesn't submit,
    // plain Enter included.
    if (key !== "Enter" || !canSubmit || !submits) return;
    // Keeps the submitting Enter from adding a line to the answer; the next call keeps handlers
    // further up from acting on the same press.
    event.preventDefault();
    event.stopPropagation();
    onSubmitOrGiveUp();
  };
  return (
    <TextArea
      ref={field}
      label={<span {...notRead}>{translate("Your answer")}</span>}
      placeholder={translate("Type your answer here...")}
      rows={6}
      value={answerText}
      onChange={onAnswerChange}
      onKeyDown={onKeyDown}
    />
  );
}

function UngradedBox({ onGradeAgain }: { onGradeAgain?(): void }): ReactElement {
  // Read reactively, so the button comes and goes with the setting. It needs both the AI features
  // and an `onGradeAgain`; without either, the box only states that there is no grade.
  const hasGrader = useReactive(enableAIFeatures, [], "UngradedBox");
  return (
    <div className="flex flex-wrap items-center justify-between gap-2 rounded-md px-4 py-3 text-md zq-clr-background-tertiary">
      {translate("Not graded yet")}
      {hasGrader && onGradeAgain && (
        <Button size="small" onClick={onGradeAgain}>
          {translate("Try again")}
        </Button>
      )}
    </div>
  );
}

function GradeBox({ grade }: { grade: FreeResponseGrade }): ReactElement {
  const { isRight, rightPart, wrongPart } = grade;
  // Titles serve to tell two parts apart. If one part is empty, the other stands without a title
  // under "Right!" or "Not quite".
  const hasBoth = rightPart !== "" && wrongPart !== "";
  const Icon = isRight ? CheckCircleActiveIcon : AlertTriangleIcon;
  // A right answer can have a `wrongPart` as well; beside a right part it is then titled "Tips"
  // and not "Wrong Parts".
  return (
    <div
      className={`flex flex-col gap-2 rounded-md p-4 text-md ${isRight ? "zq-clr-background-success" : "zq-clr-background-warning"}`}
    >
      <div
        className={`flex items-center gap-2 font-semibold ${isRight ? "zq-clr-content-success" : "zq-clr-content-warning"}`}
      >
        <Icon size={16} />
        {isRight ? translate("Right!") : translate("Not quite")}
      </div>
      {rightPart && <Part title={hasBoth ? translate("Right Parts") : undefined} text={rightPart} />}
      {wrongPart && (
        <Part title={hasBoth ? (isRight ? translate("Tips") : translate("Wrong Parts")) : undefined} text={wrongPart} />
      )}
    </div>
  );
}

/**
 * Reading aloud skips the title but not the text.
 */
function Part({ title, text }: { title?: string; text: string }): ReactElement {
  return (
    <div>
      {title && (
        <div className="font-medium text-ui" {...notRead}>
          {title}
        </div>
      )}
      <QuestionText>{text}</QuestionText>
    </div>
  );
}
