import { type ReactElement, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamPadFilledIcon, ReplayIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import { skipTopics } from "../../state/sections.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../../state/source_state.ts";
import { ExamAttempt } from "../exam/exam_attempt.ts";
import {
  attemptNumberOf,
  getPracticeExamGenerationErrorText,
  learnPdfPageClearPracticeExamAttemptState,
} from "../exam/exam_operations.ts";
import { areResultsShown, isQuestionDone, isQuestionSkipped } from "../exam/exam_progress.ts";
import { examScore } from "../exam/exam_score.ts";
import { examStore } from "../exam/exam_store.ts";
import { finishAttempt, type ProgressUpdateSummary } from "../exam/finish_attempt.ts";
import { graderFor } from "../exam/grade_answer.ts";
import { quizTopicsOf, topicsOfQuestion } from "../exam/section_topics.ts";
import { normalizePracticeExamQuestions } from "../questions/exam_questions.ts";
import {
  EmptyPracticeExamView,
  GeneratingPracticeExamView,
  GradingExamView,
  PracticeExamAnswerDot,
  PracticeExamModeSwitcher,
} from "./exam_views.tsx";
import { askTutorToExplain, buildPracticeExamQuestionContext } from "./question_context.ts";
import { QuestionView } from "./question_view.tsx";
import { PracticeExamResultsScreen, type ProgressUpdateState } from "./results_screen.tsx";

export interface PracticeExamPageProps {
  examId: string;
  learnPdfZibId: string;
  initialQuestionIndex?: number;
  forceInitialQuestionIndex?: boolean;
  fromEmail?: boolean;
  /** Where the window's bar has room for this page's buttons. */
  actionsPlace?: Element | null;
  onClose(): void;
}

/** Taking a stored exam: one question at a time, in study or test mode, and then its results. */
export function PracticeExamPage(props: PracticeExamPageProps): ReactElement {
  const { examId, learnPdfZibId: sourceId } = props;
  const attempt = useExamAttempt(examId, sourceId);
  const exam = useReactive(() => attempt.exam(), [attempt], "PracticeExamPage");
  const isMissing = useAsync(async () => !(await examStore.read(examId, sourceId)), [examId, sourceId]);
  const isBeingWritten = exam?.generationStatus === "streaming";
  useEffect(() => {
    if (!isBeingWritten) return;
    const isOpen = new AbortController();
    void resumeWriting(examId, sourceId, isOpen.signal);
    return () => isOpen.abort();
  }, [isBeingWritten, examId, sourceId]);

  if (!exam) return isMissing ? <EmptyPracticeExamView onClose={props.onClose} /> : <CenteredSpinner />;
  if (exam.questions.length > 0) return <OpenExam {...props} attempt={attempt} exam={exam} />;
  if (isBeingWritten) return <GeneratingPracticeExamView exam={exam} />;
  return <EmptyPracticeExamView reason={getPracticeExamGenerationErrorText(exam)} onClose={props.onClose} />;
}

/** The window in which it was begun may be gone. */
async function resumeWriting(examId: string, sourceId: string, signal: AbortSignal): Promise<void> {
  const { resumeIfNobodyWrites } = await import("../writing/quiz_runner.ts");
  await resumeIfNobodyWrites(examId, sourceId, signal);
}

function useExamAttempt(examId: string, sourceId: string): ExamAttempt {
  const attempt = useMemo(() => new ExamAttempt(examId, sourceId, graderFor(sourceId)), [examId, sourceId]);
  useEffect(() => {
    const close = attempt.open();
    return () => {
      // Who has seen the results and comes again begins anew.
      void close().then(async () => {
        const exam = await examStore.read(examId, sourceId);
        if (exam && areResultsShown(exam)) await learnPdfPageClearPracticeExamAttemptState(examId, sourceId);
      });
    };
  }, [attempt, examId, sourceId]);
  return attempt;
}

interface OpenExamProps extends PracticeExamPageProps {
  attempt: ExamAttempt;
  exam: PracticeExam;
}

function OpenExam({ attempt, exam, ...props }: OpenExamProps): ReactElement {
  const { examId, learnPdfZibId: sourceId } = props;
  const { mode = "study", questions: stored } = exam;
  const { nextSection, section } = useSection(sourceId, exam.learnPdfSectionId);
  const questions = useMemo(() => normalizePracticeExamQuestions(stored), [stored]);
  const topics = useMemo(() => quizTopicsOf(section), [section]);
  const skipped = topics.skippedBullets;
  const score = useMemo(() => examScore(exam, skipped), [exam, skipped]);
  const isShown = (index: number) => !stored[index]!.removedByCourseRule && !isQuestionSkipped(stored[index]!, skipped);
  const isDone = (index: number) => isQuestionDone(stored[index]!, skipped) && score.results[index] !== "ungraded";

  const [index, setIndex] = useState(() => {
    const given = Math.min(Math.max(0, props.initialQuestionIndex ?? 0), stored.length - 1);
    if (props.forceInitialQuestionIndex) return given;
    const open = stored.findIndex((question) => !isQuestionDone(question, skipped));
    return open < 0 ? given : open;
  });
  const [stage, setStage] = useState<"answering" | "grading" | "finished">("answering");
  const [toGrade, setToGrade] = useState(0);
  const [progress, setProgress] = useState<{ state: ProgressUpdateState; summary?: ProgressUpdateSummary }>({
    state: "idle",
  });
  const showsResults = stage === "finished" || (stage === "answering" && areResultsShown(exam));
  const isClockLoaded = useClock(attempt, exam, !showsResults);
  const hasTutor = useReactive(isAiTutorEnabled, [], "OpenExam");
  const gradings = useReactive(() => stored.map((_, i) => attempt.isBeingGraded(i)), [stored, attempt], "OpenExam");
  const question = questions[index]!;
  useTutorContext(exam, question);

  const topicTitleOf = (of: number) => topicsOfQuestion(stored[of]!, topics)[0]?.topic.title;
  const recordAnswer = () => {
    void recordUsage("viewCardInQueueGiveFeedback");
    void recordUsage("LearnPDFAnsweredQuizQuestion");
    if (props.fromEmail) void recordUsage("LearnPDFAnsweredQuizQuestionFromEmail");
  };

  const select = (selectedAnswerId: string) => {
    if (stored[index]!.answerRevealed) return;
    recordAnswer();
    const isStudy = mode === "study";
    void attempt.answer(index, {
      selectedAnswerId,
      needToUpdateMainMasteryTracking: true,
      ...(isStudy && { answerRevealed: true }),
    });
  };

  const submitOrGiveUp = async () => {
    const { answerRevealed, freeResponseAnswer = "" } = stored[index]!;
    if (mode !== "study" || answerRevealed || gradings[index]) return;
    recordAnswer();
    if (freeResponseAnswer.trim()) await attempt.gradeTyped([index], false);
    await attempt.answer(index, { answerRevealed: true, needToUpdateMainMasteryTracking: true });
  };

  const changeMode = async (next: "study" | "test") => {
    await attempt.changeExam({ mode: next });
    if (next === "test") return;
    // Study mode shows the answer to what is answered.
    for (const [i, { answerRevealed, selectedAnswerId }] of stored.entries()) {
      if (selectedAnswerId && !answerRevealed) void attempt.answer(i, { answerRevealed: true });
    }
  };

  const finish = async () => {
    const ungraded = attempt.ungraded();
    setToGrade(ungraded.length);
    if (ungraded.length > 0) setStage("grading");
    try {
      await attempt.gradeTyped(ungraded);
      await attempt.flush();
    } finally {
      setStage("finished");
    }
    if (score.openCount === 0) void recordUsage("LearnPDFFinishedQuiz");
    setProgress({ state: section ? "loading" : "idle" });
    try {
      const summary = await finishAttempt(examId, sourceId);
      setProgress({ state: summary ? "ready" : "idle", summary });
    } catch (error) {
      reportErrorToSentry("Practice exam progress update failed", { extra: { error, examId } });
      setProgress({ state: "idle" });
    }
  };

  const finishNow = async () => {
    void recordUsage("LearnPDFPageClickedFinishNow");
    if (exam.generationStatus === "streaming") {
      toast.info(translate("Please wait for question generation to finish."));
      return;
    }
    const total = score.results.filter((result) => result).length;
    const question = translate(
      "You haven't answered all questions yet ({{answered, number}}/{{total, number}}). Are you sure you want to finish now?",
      { answered: total - score.openCount, total },
    );
    const buttons = {
      acceptButtonLabel: translate("Yes, finish now"),
      cancelButtonLabel: translate("Keep practicing"),
    };
    if (score.openCount === 0 || (await confirmUser(question, buttons))) await finish();
  };

  const next = () => {
    const after = stored.findIndex((_, i) => i > index && isShown(i));
    if (after >= 0) setIndex(after);
    else void finishNow();
  };

  const move = (by: 1 | -1) => {
    for (let i = index + by; i >= 0 && i < stored.length; i += by) if (isShown(i)) return setIndex(i);
  };

  const skipTopicOf = async (of: number) => {
    const asked = topicsOfQuestion(stored[of]!, topics);
    if (asked.length === 0) {
      toast.info(translate("This question is not linked to a topic yet, so it cannot be skipped."));
      return;
    }
    void recordUsage("LearnPDFPageClickedSkipTopicInQuiz");
    const paths = asked.map(({ path }) => path);
    await skipTopics(sourceId, exam.learnPdfSectionId, paths);
    if (of !== index || showsResults) return;
    const isLeft = (i: number) =>
      isShown(i) && !topicsOfQuestion(stored[i]!, topics).some(({ path }) => paths.includes(path));
    const left = stored.map((_, i) => i).filter(isLeft);
    const target = left.find((i) => i > index) ?? left.findLast((i) => i < index);
    if (target === undefined) await finish();
    else setIndex(target);
  };

  const startAgain = async () => {
    await attempt.flush();
    await learnPdfPageClearPracticeExamAttemptState(examId, sourceId);
    setIndex(0);
    setProgress({ state: "idle" });
    setStage("answering");
  };

  const resume = () => {
    const open = stored.findIndex((_, i) => isShown(i) && !isDone(i));
    setIndex(Math.max(0, open));
    setStage("answering");
  };

  const writeNewQuiz = async () => {
    const { startNewQuiz } = await import("../writing/new_quiz.ts");
    await startNewQuiz(sourceId, exam.learnPdfSectionId);
  };

  if (stage === "grading") return <GradingExamView count={toGrade} />;
  if (showsResults) {
    const hasRemaining = score.openCount + score.ungradedCount > 0;
    return (
      <>
        <InTopBar place={props.actionsPlace}>
          <Button kind="quiet" startEnhancer={ReplayIcon} onClick={hasRemaining ? resume : () => void startAgain()}>
            {hasRemaining ? translate("Resume test") : translate("Take test again")}
          </Button>
          <Button startEnhancer={ExamPadFilledIcon} onClick={() => void writeNewQuiz()}>
            {translate("New practice quiz")}
          </Button>
        </InTopBar>
        <PracticeExamResultsScreen
          exam={exam}
          questions={questions}
          score={score}
          elapsedMs={isClockLoaded ? attempt.clock.elapsedMs() : 0}
          progressUpdateState={progress.state}
          progressUpdateSummary={progress.summary}
          section={section}
          nextSection={nextSection}
          topicTitleOf={topicTitleOf}
          onSkipTopic={(of) => void skipTopicOf(of)}
          onResumeTest={resume}
          onTryMoreQuestions={() => void writeNewQuiz()}
          onClose={props.onClose}
        />
      </>
    );
  }
  const isLast = !stored.some((_, i) => i > index && isShown(i));
  return (
    <div className="@container h-full overflow-y-auto zq-clr-background-secondary">
      <InTopBar place={props.actionsPlace}>
        <PracticeExamModeSwitcher mode={mode} onModeChange={(next) => void changeMode(next)} />
        <Button onClick={() => void finishNow()}>{translate("Finish now")}</Button>
      </InTopBar>
      <QuestionView
        question={question}
        stored={stored[index]!}
        mode={mode}
        isGrading={!!gradings[index]}
        progress={
          <div className="mb-4 flex items-center justify-between gap-4 px-9 text-ui zq-clr-content-secondary @max-[560px]:px-1">
            <div className="flex flex-wrap gap-0.5">
              {questions.map(({ id }, i) =>
                stored[i]!.removedByCourseRule ? null : (
                  <PracticeExamAnswerDot
                    key={id}
                    label={translate("Question {{number, number}}", { number: i + 1 })}
                    isCurrent={i === index}
                    isSkipped={!isShown(i)}
                    isAnswered={isQuestionDone(stored[i]!, skipped)}
                    isLoading={!!gradings[i]}
                    onClick={() => setIndex(i)}
                  />
                ),
              )}
            </div>
            <span className="shrink-0">
              {translate("<current>{{index, number}}</current> of {{total, number}}", {
                index: index + 1,
                total: stored.length,
                current: (text) => (
                  <strong key="current" className="font-semibold zq-clr-content-primary">
                    {text}
                  </strong>
                ),
              })}
            </span>
          </div>
        }
        topicTitle={topicTitleOf(index)}
        onSkipTopic={topicTitleOf(index) ? () => void skipTopicOf(index) : undefined}
        onSelect={select}
        onType={(text) => attempt.type(index, text)}
        onSubmitOrGiveUp={() => void submitOrGiveUp()}
        onMove={move}
        onExplain={hasTutor ? () => explain() : undefined}
        nextLabel={isLast ? translate("Finish") : translate("Next")}
        onNext={next}
      />
    </div>
  );

  function explain(): void {
    void recordUsage("LearnPDFPageClickedShowExplanation");
    askTutorToExplain(question, stored[index]!.freeResponseAnswer);
  }
}

function InTopBar({ place, children }: { place?: Element | null; children: ReactNode }): ReactNode {
  return place ? createPortal(children, place) : null;
}

/** Runs while questions are in front. Answers whether it knows how long that was. */
function useClock({ clock }: ExamAttempt, exam: PracticeExam, isRunning: boolean): boolean {
  const number = attemptNumberOf(exam);
  const loaded = useAsync(async () => {
    await clock.load(number);
    return number;
  }, [clock, number]);
  const isLoaded = loaded === number;
  useEffect(() => {
    if (isLoaded && isRunning) clock.start();
    else if (isLoaded) void clock.stop();
  }, [clock, isLoaded, isRunning]);
  return isLoaded;
}

function useSection(sourceId: string, sectionId: string) {
  return useReactive(
    () => {
      const source = getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsyncReactive(sourceId);
      const stored = source && getLearningContentReactive(source).sections;
      const order =
        source && stored ? getLearnPdfSectionsInDocumentOrder(mergeLearnPdfState(sourceId, source), stored) : [];
      const section = stored?.get(sectionId);
      return { section, nextSection: section && order[order.indexOf(section) + 1] };
    },
    [sourceId, sectionId],
    "useSection",
  );
}

/** While a question is on screen, the tutor chat knows it. */
function useTutorContext(exam: PracticeExam, question: Parameters<typeof buildPracticeExamQuestionContext>[1]): void {
  const latest = useLatestRef({ exam, question });
  const id = useRef(`practiceExam.${exam.learnPdfZibId}`);
  useEffect(() => {
    const name = id.current;
    const capture = () => buildPracticeExamQuestionContext(latest.current.exam, latest.current.question);
    registerAIAgentContextProvider(name, capture, 10);
    return () => unregisterAIAgentContextProvider(name);
  }, [latest]);
}
