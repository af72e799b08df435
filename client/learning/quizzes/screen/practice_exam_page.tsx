import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useTitleOfScreen } from "#client/ui/registries/screen_titles.ts";
import { canBeWrittenAgain, getPracticeExamGenerationErrorText } from "../exam/exam_operations.ts";
import { examStore, findSource } from "../exam/exam_store.ts";
import { InTopBar, useExamAttempt, useResumedWriting, useSectionOfExam } from "./exam_hooks.tsx";
import { EmptyPracticeExamView, GeneratingPracticeExamView, PracticeExamModeSwitcher } from "./exam_views.tsx";
import { OpenExam } from "./open_exam.tsx";

export interface PracticeExamPageProps {
  examId: string;
  learnPdfZibId: string;
  initialQuestionIndex?: number;
  forceInitialQuestionIndex?: boolean;
  fromEmail?: boolean;
  /** Guided: with questions that go into what was missed, mock exams, and the tutor's words at the end. */
  isSession?: boolean;
  /** Where the window's bar has room for this page's buttons. */
  actionsPlace?: Element | null;
  onClose(): void;
}

/** Taking a stored exam: one question at a time, in study or test mode, and then its results. */
export function PracticeExamPage(props: PracticeExamPageProps): ReactElement {
  const { examId, learnPdfZibId: sourceId } = props;
  const attempt = useExamAttempt(examId, sourceId, !!props.isSession);
  const exam = useReactive(() => attempt.exam(), [attempt], "PracticeExamPage");
  const { section } = useSectionOfExam(sourceId, exam?.learnPdfSectionId ?? "");
  useTitleOfScreen(examId, exam && (section?.title ?? exam.examName));
  const isMissing = useAsync(async () => !(await examStore.read(examId, sourceId)), [examId, sourceId]);
  const isBeingWritten = exam?.generationStatus === "streaming";
  useResumedWriting(examId, sourceId, isBeingWritten);
  const writeAgain = async () => {
    const source = exam?.fromQuestionPdf && (await findSource(sourceId));
    // The questions of a file are taken over anew.
    if (source) return (await import("../writing/question_pdf_quiz.ts")).startPdfPracticeAction(source);
    const { writeExamAgain } = await import("../writing/quiz_runner.ts");
    await writeExamAgain(examId, sourceId);
  };

  if (!exam) return isMissing ? <EmptyPracticeExamView onClose={props.onClose} /> : <CenteredSpinner />;
  if (exam.questions.length > 0)
    return <OpenExam {...props} attempt={attempt} exam={exam} onWriteRest={() => void writeAgain()} />;
  if (isBeingWritten) {
    return (
      <>
        {/* In a small window the buttons take a row of their own. Its room is there from the beginning. */}
        <InTopBar place={props.actionsPlace}>
          <div className="invisible contents">
            {props.isSession && <Button kind="quiet">{translate("Mock exam")}</Button>}
            <PracticeExamModeSwitcher mode="study" onModeChange={() => {}} />
            <Button>{translate("Finish now")}</Button>
          </div>
        </InTopBar>
        <GeneratingPracticeExamView exam={exam} />
      </>
    );
  }
  return (
    <EmptyPracticeExamView
      reason={getPracticeExamGenerationErrorText(exam)}
      onTryAgain={exam.fromQuestionPdf || canBeWrittenAgain(exam) ? () => void writeAgain() : undefined}
      onClose={props.onClose}
    />
  );
}
