/*
 * Shows one multiple-choice question from a section's quiz and ends the step when the person goes
 * on or skips. Control passes down from PracticeQuestion, which counts the tries, to Attempt,
 * which asks for the quiz and gets its id or a reason, and then to Question, which reads the exam
 * reactively. While there is no question to show, PracticeQuestionPanel stands in its place,
 * either waiting or offering another try. The chosen answer is kept in the exam and not in
 * component state, so the options are drawn from what is stored.
 */
import { type ReactElement, useMemo, useState } from "react";
import { getPracticeExamGenerationErrorText } from "#client/learning/quizzes/exam/exam_operations.ts";
import { normalizePracticeExamQuestions } from "#client/learning/quizzes/questions/exam_questions.ts";
import { QuestionText } from "#client/learning/quizzes/questions/question_text.tsx";
import { useExamAttempt } from "#client/learning/quizzes/screen/exam_hooks.tsx";
import { AnswerOption } from "#client/learning/quizzes/screen/question_view.tsx";
import { ensureLearnPdfSectionQuiz } from "#client/learning/quizzes/writing/quiz_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FailurePanel } from "../failure_panel.tsx";
import { reportOnboardingFailure, ToldFailure } from "../failure_reports.ts";
import { StepPage } from "../page_frame.tsx";

interface PracticeQuestionProps {
  source: ZibObject;
  section: LearnPdfSection;
  onEnd(): void;
}

/** One question on what was just taught: the first of the section's quiz. The others wait beside the PDF. */
export function PracticeQuestion(props: PracticeQuestionProps): ReactElement {
  // Serves as the key of Attempt. A retry turns 0 into 1, which unmounts the old attempt with its
  // state, so the quiz is asked for again from the start.
  const [numTries, setNumTries] = useState(0);
  return <Attempt key={numTries} {...props} onRetry={() => setNumTries(numTries + 1)} />;
}

/**
 * Shared by the report in Attempt and by the failure panel, so that both name the same step and
 * source.
 */
const context = { step: "exam", source: "exam" };

interface AttemptProps extends PracticeQuestionProps {
  onRetry(): void;
}

function Attempt({ section, ...props }: AttemptProps): ReactElement {
  const { source } = props;
  const quiz = useAsync(async () => {
    try {
      return await ensureLearnPdfSectionQuiz({ zib: source, section });
    } catch (error) {
      // Reported here, where the caught error is still at hand. The panel gets no more than its
      // text.
      reportOnboardingFailure(context, error);
      // A failure becomes a plain value, so the render below can tell it from a quiz by its keys.
      return { reason: messageOf(error) };
    }
  }, [source, section]);
  if (quiz && "quizId" in quiz) return <Question {...props} quizId={quiz.quizId} />;
  // Whatever is left here has no quiz id: undefined is shown as waiting, and an object counts as
  // failed.
  return (
    <PracticeQuestionPanel {...props} hasFailed={!!quiz} reason={quiz && "reason" in quiz ? quiz.reason : undefined} />
  );
}

interface QuestionProps extends Omit<AttemptProps, "section"> {
  quizId: string;
}

function Question({ onEnd, onRetry, quizId, source }: QuestionProps): ReactElement {
  const attempt = useExamAttempt(quizId, source._id, true);
  const exam = useReactive(() => attempt.exam(), [attempt], "practiceQuestion");
  // It is -1 while there is no exam or no such question in it. Nothing stands at -1, so `stored`
  // is undefined then and the guard below covers both cases.
  const index = exam?.questions.findIndex(({ type }) => type === "multiple_choice") ?? -1;
  const stored = exam?.questions[index];
  if (!exam || !stored) {
    // No exam yet, or one that is still streaming, may bring the question later, so both wait.
    // With any other status, an exam without a multiple-choice question has failed.
    const hasFailed = exam !== undefined && exam.generationStatus !== "streaming";
    const reason = hasFailed ? getPracticeExamGenerationErrorText(exam) : undefined;
    return <PracticeQuestionPanel {...{ hasFailed, reason, onEnd, onRetry }} />;
  }
  // The index was found in the stored questions and is used on the normalized ones, so the two
  // lists have to agree in order.
  const { answers, questionText } = normalizePracticeExamQuestions(exam.questions)[index]!;
  const choose = (selectedAnswerId: string) => {
    // The first choice is final: later clicks are neither counted nor stored.
    if (stored.answerRevealed) return;
    void recordUsage("LearnPDFAnsweredQuizQuestion");
    // Choice and reveal are stored together. `index` is the place of the question in the whole
    // exam, not among the multiple-choice ones.
    void attempt.answer(index, { selectedAnswerId, answerRevealed: true, needToUpdateMainMasteryTracking: true });
  };
  // The key goes from "false" to "true" with the reveal, which mounts StepPage anew. It sets the
  // focus only on mounting, and the Continue button exists only from then on.
  return (
    <StepPage
      // Enter goes on then.
      key={String(!!stored.answerRevealed)}
      title={<QuestionText>{questionText}</QuestionText>}
      onContinue={stored.answerRevealed ? onEnd : undefined}
      onSkipStep={stored.answerRevealed ? undefined : onEnd}
      skipStepLabel={translate("Skip this question")}
    >
      <div role="radiogroup" aria-label={translate("Answers")} className="flex w-full flex-col">
        {answers.map(({ id, isCorrect, text }, place) => (
          <AnswerOption
            key={id}
            letter={String.fromCharCode("A".charCodeAt(0) + place)}
            isSelected={stored.selectedAnswerId === id}
            isRevealed={!!stored.answerRevealed}
            isCorrect={isCorrect}
            onSelect={() => choose(id)}
          >
            <QuestionText isOption>{text}</QuestionText>
          </AnswerOption>
        ))}
      </div>
    </StepPage>
  );
}

interface PracticeQuestionPanelProps extends Pick<AttemptProps, "onEnd" | "onRetry"> {
  hasFailed: boolean;
  /** Reported by whoever has it. */
  reason?: string;
}

/** In place of the question until there is one. */
function PracticeQuestionPanel({ hasFailed, onEnd, onRetry, reason }: PracticeQuestionPanelProps): ReactElement {
  // Kept until the reason changes, so that rendering again hands the panel the same error object.
  // An empty reason gets the general sentence, as a missing one does.
  const error = useMemo(
    () => new ToldFailure(reason || translate("Your practice question isn’t ready."), { ignoreSentry: true }),
    [reason],
  );
  if (hasFailed) {
    return (
      <FailurePanel
        context={context}
        error={error}
        title={translate("We couldn’t prepare the practice question")}
        onRetry={onRetry}
        onSkip={onEnd}
        skipLabel={translate("Skip this question")}
      />
    );
  }
  // Waiting can be skipped as well, so a slow quiz holds nobody up.
  return (
    <StepPage onSkipStep={onEnd} skipStepLabel={translate("Skip this question")}>
      <p role="status" className="flex items-center gap-2 text-ui zq-clr-content-secondary">
        <Spinner size={16} />
        {translate("Writing your practice question…")}
      </p>
    </StepPage>
  );
}
