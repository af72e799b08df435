import { type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMcatModerator } from "#client/settings/account/account_facts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamPadFilledIcon, ReplayIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { courseScope } from "#client/ui/registries/course_scope.ts";
import { useTitleOfScreen } from "#client/ui/registries/screen_titles.ts";
import { skipTopics } from "../../state/sections.ts";
import type { LessonTutorQuestion } from "../../tutor/lesson_tutors.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import {
  attemptNumberOf,
  canBeWrittenAgain,
  getPracticeExamGenerationErrorText,
  learnPdfPageClearPracticeExamAttemptState,
  withoutAttempt,
} from "../exam/exam_operations.ts";
import { isQuestionAnswered, isQuestionDone, isQuestionSkipped } from "../exam/exam_progress.ts";
import { examScore } from "../exam/exam_score.ts";
import { examStore, findSource } from "../exam/exam_store.ts";
import { quizTopicsOf, topicsOfQuestion } from "../exam/section_topics.ts";
import { clozeOf } from "../questions/cloze_answer.ts";
import {
  type NormalizedExamQuestion,
  normalizePracticeExamQuestions,
  textOfSelectedAnswer,
} from "../questions/exam_questions.ts";
import {
  anchorOfFollowUp,
  type FollowUpAnchors,
  questionOrder,
  reachableQuestion,
} from "../questions/question_order.ts";
import { limitOfMockExam, SessionMockExamTimer } from "../session/mock_exam.tsx";
import { writeMoreSessionQuizQuestions } from "../session/more_questions.ts";
import { QuestionSetFrame } from "../session/question_set_frame.tsx";
import { rememberSessionMode } from "../session/session_mode.ts";
import { SessionRecap } from "../session/session_recap.tsx";
import { useSpokenQuestion } from "../session/spoken_question.ts";
import { TutorAids } from "../session/tutor_aids.tsx";
import { buildExamSkinForQuiz } from "../skin/exam_skin.ts";
import { ExamSkinFrame } from "../skin/exam_skin_frame.tsx";
import { QuestionBankProgressHeader } from "../skin/question_list.tsx";
import { useAnswers } from "./exam_answers.ts";
import { useExamEnd } from "./exam_end.ts";
import {
  InTopBar,
  useExamAttempt,
  useExamClock,
  useLinkedQuestions,
  useResumedWriting,
  useSectionOfExam,
  useTutorContext,
  useTutorOf,
} from "./exam_hooks.tsx";
import {
  EmptyPracticeExamView,
  GeneratingPracticeExamView,
  GradingExamView,
  PracticeExamDots,
  PracticeExamModeSwitcher,
  UnwrittenQuestions,
} from "./exam_views.tsx";
import { useLeftOutQuestions } from "./left_out_questions.tsx";
import { QuestionsOutsideCourse } from "./outside_course.tsx";
import { askTutorToExplain } from "./question_context.ts";
import { QuestionTopicDebugButton } from "./question_debug.tsx";
import { QuestionView } from "./question_view.tsx";
import { PracticeExamResultsScreen, SectionMastery } from "./results_screen.tsx";

const QuestionSetTools = lazyComponent(
  async () => (await import("../question_bank/question_set_tools.tsx")).QuestionSetTools,
  null,
);

const SessionQuizTutor = lazyComponent(
  async () => (await import("../../tutor/session_quiz/session_quiz_tutor.tsx")).SessionQuizTutor,
  null,
);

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
      onTryAgain={canBeWrittenAgain(exam) ? () => void writeAgain() : undefined}
      onClose={props.onClose}
    />
  );
}

interface OpenExamProps extends PracticeExamPageProps {
  onWriteRest(): void;
  attempt: ExamAttempt;
  exam: PracticeExam;
}

function forTutor(question: NormalizedExamQuestion, stored: PracticeExamQuestion): LessonTutorQuestion {
  const { answers, questionText, sampleAnswer } = question;
  return {
    ...{ active: true, question: questionText, correctAnswer: sampleAnswer, submitted: !!stored.answerRevealed },
    options: answers.map(({ text }) => text),
    studentAnswer: textOfSelectedAnswer(answers, stored.selectedAnswerId) ?? stored.freeResponseAnswer,
  };
}

/** A new attempt with a limit, and all answers at its end. */
function asMockExam(exam: PracticeExam): PracticeExam {
  const { completedAt, ...begun } = withoutAttempt(exam);
  return {
    ...begun,
    mode: "test",
    attempt: { kind: "mock", number: attemptNumberOf(begun), limitMs: limitOfMockExam(exam) },
  };
}

/** A follow-up that comes when the student has gone on stands where they are, not behind them. */
function useQuestionOrder(stored: readonly PracticeExamQuestion[], index: number): number[] {
  const [anchors, setAnchors] = useState<FollowUpAnchors>(new Map());
  const known = useRef(stored.length);
  const order = useMemo(() => questionOrder(stored, anchors), [stored, anchors]);
  useEffect(() => {
    for (let added = known.current; added < stored.length; added++) {
      const anchor = anchorOfFollowUp(stored, order, added, index);
      if (anchor !== undefined) setAnchors((before) => new Map(before).set(added, anchor));
    }
    known.current = stored.length;
  }, [stored, order, index]);
  return order;
}

function OpenExam({ attempt, exam, ...props }: OpenExamProps): ReactElement {
  const { examId, learnPdfZibId: sourceId } = props;
  const { mode = "study", questions: stored } = exam;
  const { nextSection, section } = useSectionOfExam(sourceId, exam.learnPdfSectionId);
  const questions = useMemo(() => normalizePracticeExamQuestions(stored), [stored]);
  // A new exam comes with each key that is typed, and its outline stays the same.
  const outline = useMemo(() => ({ bulletKeysByNumber: exam.bulletKeysByNumber }), [exam.bulletKeysByNumber]);
  const topics = useMemo(() => quizTopicsOf(section, outline), [section, outline]);
  const skipped = topics.skippedBullets;
  const score = useMemo(() => examScore(exam, skipped), [exam, skipped]);
  const isShown = (index: number) => !isQuestionSkipped(stored[index]!, skipped);
  const isDone = (index: number) => isQuestionDone(stored[index]!, skipped) && score.results[index] !== "ungraded";

  const [chosenIndex, setIndex] = useState(() => {
    const given = Math.min(Math.max(0, props.initialQuestionIndex ?? 0), stored.length - 1);
    if (props.forceInitialQuestionIndex) return given;
    const open = stored.findIndex((question) => !isQuestionDone(question, skipped));
    return open < 0 ? given : open;
  });
  // One that was just written may still be on its way here.
  const index = Math.min(chosenIndex, stored.length - 1);
  const order = useQuestionOrder(stored, index);
  const shown = order.filter(isShown);
  const isMock = exam.attempt?.kind === "mock";
  const end = useExamEnd({
    ...{ attempt, exam, questions, score, shown, skipped },
    hasSection: section !== undefined,
    isSession: props.isSession,
  });
  const { finishNow, progress, showsResults } = end;
  // Waiting for grades is no time at the exam.
  const isClockLoaded = useExamClock(attempt, exam, !showsResults && !end.isGrading);
  const hasTutor = useTutorOf(sourceId);
  const skin = useReactive(
    () => buildExamSkinForQuiz(exam.generationOptions, examId, isMock),
    [exam.generationOptions, examId, isMock],
    "examSkin",
  );
  const passageId = skin && `${examId}.${stored[index]!.questionSet?.id ?? index}`;
  const mayEditSet = useReactive(isMcatModerator, [], "mayEditSet");
  const asked = useRef<HTMLDivElement>(null);
  const [framePlace, setFramePlace] = useState<Element | null>(null);
  const gradings = useReactive(() => stored.map((_, i) => attempt.isBeingGraded(i)), [stored, attempt], "OpenExam");
  const question = questions[index]!;
  const answers = useAnswers({
    ...{ attempt, exam, index, question, element: asked },
    ...{ hasTutor, isSession: props.isSession, fromEmail: props.fromEmail },
  });
  const spoken = useSpokenQuestion(asked, question, stored[index]!);
  useTutorContext(exam, question, hasTutor);
  const source = useAsync(() => findSource(sourceId), [sourceId]);
  useLinkedQuestions(examId, exam, section !== undefined);

  const topicTitleOf = (of: number) => topicsOfQuestion(stored[of]!, topics)[0]?.topic.title;

  const changeMode = async (next: "study" | "test") => {
    if (props.isSession) rememberSessionMode(next);
    void recordUsage(next === "test" ? "LearnPDFQuizTestModeChosen" : "LearnPDFQuizLearnModeChosen");
    await attempt.changeMode(next);
    if (next === "test") return;
    // Study mode shows the answer to what is answered.
    for (const [i, question] of stored.entries()) {
      const isChosen = question.selectedAnswerId || (clozeOf(question) && isQuestionAnswered(question));
      if (isChosen && !question.answerRevealed) void attempt.answer(i, { answerRevealed: true });
    }
  };

  const goTo = (to: number) => {
    const target = reachableQuestion(stored, to, (each) => score.results[each] !== "open");
    const { answerLocked, questionSet, selectedAnswerId } = stored[index]!;
    // Who leaves a stage of a case in a test has decided.
    if (mode === "test" && questionSet?.kind === "case" && selectedAnswerId && !answerLocked && target !== index) {
      void attempt.answer(index, { answerLocked: true });
    }
    setIndex(target);
  };

  const move = (by: 1 | -1) => {
    const target = shown[shown.indexOf(index) + by];
    if (target !== undefined) goTo(target);
  };

  const isLast = shown.at(-1) === index || shown.length === 0;
  const next = () => (isLast ? void finishNow() : move(1));

  const skipTopicOf = async (of: number) => {
    const asked = topicsOfQuestion(stored[of]!, topics);
    if (asked.length === 0) {
      toast.info(translate("This question is not linked to a topic yet, so it cannot be skipped."));
      return;
    }
    void recordUsage("LearnPDFPageClickedSkipTopicInQuiz");
    const paths = asked.map(({ path }) => path);
    await skipTopics(sourceId, exam.learnPdfSectionId, paths, "quiz");
    if (of !== index || showsResults) return;
    const isLeft = (i: number) =>
      isShown(i) && !topicsOfQuestion(stored[i]!, topics).some(({ path }) => paths.includes(path));
    await goOnAmong(order.filter(isLeft));
  };

  /** The question on screen is asked no more. */
  const goOnAmong = async (left: readonly number[]) => {
    const target = left.find((i) => order.indexOf(i) > order.indexOf(index)) ?? left.at(-1);
    if (target === undefined) await end.finish();
    else setIndex(target);
  };

  const leftOut = useLeftOutQuestions({
    ...{ attempt, exam, index, shown, skipped, goOnAmong },
    isSession: props.isSession,
    onBack(to) {
      setIndex(to);
      end.goOn();
    },
  });

  const startAgain = async () => {
    await attempt.flush();
    await learnPdfPageClearPracticeExamAttemptState(examId, sourceId);
    setIndex(0);
    end.forgetProgress();
    end.goOn();
  };

  const resume = () => {
    setIndex(shown.find((i) => !isDone(i)) ?? 0);
    end.goOn();
  };

  const startMockExam = async () => {
    const text = translate("Start a mock exam? Its time runs at once, and your answers so far go.");
    const hasAnswers = score.openCount < shown.length;
    if (hasAnswers && !(await confirmUser(text, { acceptButtonLabel: translate("Start mock exam") }))) return;
    await attempt.flush();
    await examStore.change(examId, sourceId, asMockExam);
    setIndex(0);
  };

  const writeNewQuiz = async () => {
    const { startNewQuiz } = await import("../setup/new_quiz.ts");
    await startNewQuiz(sourceId, exam.learnPdfSectionId);
  };

  if (end.isGrading) return <GradingExamView count={end.toGrade} />;
  if (showsResults) {
    const hasRemaining = score.openCount + score.ungradedCount > 0;
    return (
      <>
        <InTopBar place={props.actionsPlace}>
          <Button kind="quiet" startEnhancer={ReplayIcon} onClick={hasRemaining ? resume : () => void startAgain()}>
            <span className="@max-[640px]:sr-only">
              {hasRemaining ? translate("Resume test") : translate("Take test again")}
            </span>
          </Button>
          {section && (
            <Button startEnhancer={ExamPadFilledIcon} onClick={() => void writeNewQuiz()}>
              <span className="@max-[640px]:sr-only">{translate("New practice quiz")}</span>
            </Button>
          )}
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
          onAskTutor={end.leaveToTutor}
          onResumeTest={resume}
          notice={leftOut.notice}
          onTryMoreQuestions={section && (() => void writeNewQuiz())}
          onClose={props.onClose}
          onWriteRest={() => {
            props.onWriteRest();
            setIndex(stored.length);
            end.goOn();
          }}
          recap={
            props.isSession && (
              <SessionRecap
                {...{ examId, exam, questions, score, topics }}
                masteryCard={<SectionMastery summary={progress.summary} />}
                onMoreQuestions={() => {
                  setIndex(stored.length);
                  end.goOn();
                }}
                onDone={props.onClose}
              />
            )
          }
        />
      </>
    );
  }
  const { Menu: CourseScopeMenu } = courseScope();
  const task = (
    <>
      <div className="mx-auto flex max-w-[720px] flex-col gap-2 px-4 pt-6 empty:hidden">
        <UnwrittenQuestions exam={exam} onWriteRest={props.onWriteRest} />
        {leftOut.notice}
      </div>
      <QuestionsOutsideCourse
        sourceId={sourceId}
        questions={questions}
        isOpen={(i) => !!stored[i] && !isQuestionDone(stored[i], skipped)}
        onLeaveOut={(found) => void leftOut.leaveOutAll(found)}
      />
      <div ref={asked}>
        <QuestionSetFrame
          questions={questions}
          stored={stored}
          index={index}
          markedIn={passageId === undefined ? undefined : { passageId, mode }}
        >
          <QuestionView
            passageId={passageId}
            key={attemptNumberOf(exam)}
            question={question}
            stored={stored[index]!}
            mode={mode}
            isGrading={!!gradings[index]}
            progress={
              skin ? (
                <QuestionBankProgressHeader order={shown} index={index} />
              ) : (
                <PracticeExamDots
                  count={order.length}
                  current={order.indexOf(index)}
                  stateOf={(n) => {
                    const i = order[n]!;
                    return {
                      isSkipped: !isShown(i),
                      isAnswered: isQuestionDone(stored[i]!, skipped),
                      isLoading: !!gradings[i],
                    };
                  }}
                  onGoTo={(n) => goTo(order[n]!)}
                />
              )
            }
            topicTitle={topicTitleOf(index)}
            onSkipTopic={topicTitleOf(index) ? () => void skipTopicOf(index) : undefined}
            courseMenu={
              CourseScopeMenu && (
                <CourseScopeMenu
                  {...{ sourceId, question: question.questionText, answer: question.sampleAnswer, ruleSource: "quiz" }}
                  compact
                  onSkip={() => void leftOut.leaveOut()}
                  tellSaved={leftOut.tellSaved}
                />
              )
            }
            onSelect={answers.select}
            onFill={(chosen) => void answers.fill(chosen)}
            onType={(text) => attempt.type(index, text)}
            onSubmitOrGiveUp={() => void answers.submitOrGiveUp()}
            onGradeAgain={() => void answers.gradeAgain()}
            onMove={move}
            onExplain={hasTutor ? () => explain() : undefined}
            nextLabel={isLast && exam.generationStatus !== "streaming" ? translate("Finish") : translate("Next")}
            onNext={next}
          />
        </QuestionSetFrame>
      </div>
      {props.isSession && mode === "study" && stored[index]!.answerRevealed && (
        <TutorAids
          key={question.id}
          {...{ asked, exam, question, section, hasTutor }}
          isMissed={score.results[index] === "wrong"}
          onExplained={spoken.addExplanation}
        />
      )}
    </>
  );
  return (
    <div className="@container h-full overflow-y-auto zq-clr-background-secondary">
      <InTopBar place={props.actionsPlace ?? framePlace}>
        {props.isSession && !isMock && (
          <Button
            kind="quiet"
            className={exam.generationStatus === "streaming" ? "invisible" : ""}
            onClick={() => void startMockExam()}
          >
            {translate("Mock exam")}
          </Button>
        )}
        {isMock && isClockLoaded ? (
          <SessionMockExamTimer
            clock={attempt.clock}
            limitMs={exam.attempt?.limitMs ?? 0}
            onTimeUp={() => void end.finish(true)}
          />
        ) : (
          <PracticeExamModeSwitcher mode={mode} onModeChange={(next) => void changeMode(next)} />
        )}
        <QuestionTopicDebugButton topics={topicsOfQuestion(stored[index]!, topics)} stored={stored[index]!} />
        <Button onClick={() => void finishNow()}>{translate("Finish now")}</Button>
      </InTopBar>
      {skin ? (
        <ExamSkinFrame
          {...{ skin, mode, stored, index }}
          quizKey={examId}
          order={shown}
          isDone={isDone}
          onGoTo={goTo}
          onPlace={setFramePlace}
          tools={
            exam.questionSetJson && mayEditSet && <QuestionSetTools {...{ examId, exam }} stored={stored[index]!} />
          }
        >
          {task}
        </ExamSkinFrame>
      ) : (
        task
      )}
      {props.isSession && hasTutor && source && mode === "study" && (
        <SessionQuizTutor
          {...{ examId, source }}
          question={forTutor(question, stored[index]!)}
          number={order.indexOf(index) + 1}
          total={order.length}
          quiz={{
            addQuestions: (request) => writeMoreSessionQuizQuestions(examId, exam, request),
            setUpNewQuiz: writeNewQuiz,
          }}
          onReadAloud={() => void spoken.read()}
          onEndSession={() => void finishNow()}
        />
      )}
    </div>
  );

  function explain(): void {
    void recordUsage("LearnPDFPageClickedShowExplanation");
    askTutorToExplain(question, stored[index]!.freeResponseAnswer);
  }
}
