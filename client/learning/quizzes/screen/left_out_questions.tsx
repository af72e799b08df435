import { type ReactElement, useRef, useState } from "react";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CourseScopeMenuProps } from "#client/ui/registries/course_scope.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import { isQuestionDone } from "../exam/exam_progress.ts";
import { examStore } from "../exam/exam_store.ts";
import { writeMoreSessionQuizQuestions } from "../session/more_questions.ts";

interface QuizOnScreen {
  attempt: ExamAttempt;
  exam: PracticeExam;
  index: number;
  /** The questions that are not skipped. */
  shown: readonly number[];
  skipped: ReadonlySet<number>;
  isSession?: boolean;
  /** The question on screen is asked no more. */
  goOnAmong(left: readonly number[]): Promise<void>;
  /** To a question that is asked again. */
  onBack(index: number): void;
}

/** What a student's course doesn't ask for goes out of the quiz, and comes back if they have said so by mistake. */
export function useLeftOutQuestions({ attempt, exam, goOnAmong, index, ...props }: QuizOnScreen) {
  const { examId, sourceId } = attempt;
  const { questions: stored } = exam;
  const [savedRule, setSavedRule] = useState<SavedCourseRule>();
  /** By what the student has said last. */
  const leftOut = useRef<readonly number[]>([]);

  /** The one on screen. */
  const leaveOut = async () => {
    setSavedRule(undefined);
    leftOut.current = [index];
    await attempt.answer(index, { removedByCourseRule: true });
    if (props.isSession && !stored[index]!.courseRuleReplacement) void replaceQuestions(1);
    await goOnAmong(props.shown.filter((i) => i !== index));
  };

  /** Others on the same matter. */
  const leaveOutAll = async (found: readonly number[]) => {
    await attempt.flush();
    const isOpenIn = ({ questions }: PracticeExam, i: number) =>
      found.includes(i) && !isQuestionDone(questions[i]!, props.skipped);
    const left = found.filter((i) => isOpenIn(exam, i));
    if (left.length === 0) return;
    leftOut.current = [...leftOut.current, ...left];
    await examStore.change(examId, sourceId, (now) => ({
      ...now,
      questions: now.questions.map((each, i) => (isOpenIn(now, i) ? { ...each, removedByCourseRule: true } : each)),
    }));
    toast.info(
      left.length === 1
        ? translate("1 more question was left out: your course doesn’t ask for it.")
        : translate("{{count, number}} more questions were left out: your course doesn’t ask for them.", {
            count: left.length,
          }),
    );
    const toReplace = left.filter((i) => !stored[i]!.courseRuleReplacement).length;
    if (props.isSession && toReplace > 0) void replaceQuestions(toReplace);
    if (left.includes(index)) await goOnAmong(props.shown.filter((i) => !left.includes(i)));
  };

  /** The quiz is as good without them. */
  const replaceQuestions = (count: number) =>
    writeMoreSessionQuizQuestions(examId, exam, { count, areReplacements: true }).catch((error: unknown) =>
      reportErrorToSentry("Quiz replacement question failed", { extra: { error, examId } }),
    );

  const takeBack = async (rule: SavedCourseRule) => {
    rule.undo();
    setSavedRule(undefined);
    const back = leftOut.current;
    await examStore.change(examId, sourceId, (now) => ({
      ...now,
      questions: now.questions.map((each, i) => (back.includes(i) ? askedAgain(each) : each)),
    }));
    props.onBack(back[0]!);
  };

  return {
    ...{ leaveOut, leaveOutAll },
    tellSaved: setSavedRule,
    notice: savedRule && (
      <SavedRuleNotice
        saved={savedRule}
        onUndo={() => void takeBack(savedRule)}
        onClose={() => setSavedRule(undefined)}
      />
    ),
  };
}

/** If the quiz has ended without it, its answer was shown then, and could not be given any more. */
function askedAgain({ removedByCourseRule, answerRevealed, ...question }: PracticeExamQuestion): PracticeExamQuestion {
  return question.answerFinalizedAt ? { ...question, answerRevealed } : question;
}

type SavedCourseRule = Parameters<NonNullable<CourseScopeMenuProps["tellSaved"]>>[0];

interface SavedRuleNoticeProps {
  saved: SavedCourseRule;
  onUndo(): void;
  onClose(): void;
}

/** Above the question that comes next: what the student has said of the last one. */
function SavedRuleNotice({ onClose, onUndo, saved }: SavedRuleNoticeProps): ReactElement {
  return (
    <div
      role="status"
      className="flex items-center gap-2 rounded-lg border py-2 ps-4 pe-2 text-ui zq-clr-background-primary"
    >
      <p className="flex min-w-0 flex-1 flex-wrap gap-x-3">
        <strong className="font-semibold">{translate("Saved to {{scope}}", { scope: saved.scopeName })}</strong>
        <span className="zq-clr-content-secondary">
          {translate("Quizzes won’t ask about: {{rule}}", { rule: saved.rule })}
        </span>
      </p>
      <Button size="small" onClick={onUndo}>
        {translate("Undo")}
      </Button>
      <IconButton size="small" icon={CloseIcon} label={translate("Close")} onClick={onClose} />
    </div>
  );
}
