/*
 * Carries an exam from its first question to its results. One hook gathers the state, and its
 * whole result is handed as props to the screen for questions or for results, so both work on the
 * same attempt, place, end and actions. Each step feeds the next: contents come first, place needs
 * them, end needs what is shown, and the actions need all three. An index here counts in the
 * stored questions, while the order in which they are asked is a list of such indexes, so
 * positions have to be turned into indexes and back.
 */
import { type ReactElement, useRef, useState } from "react";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMcatModerator } from "#client/settings/account/account_facts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamPadFilledIcon, ReplayIcon } from "#client/ui/icons/icons.ts";
import { courseScope } from "#client/ui/registries/course_scope.ts";
import type { LessonTutorQuestion } from "../../lessons/tutor/lesson_tutors.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import { attemptNumberOf } from "../exam/exam_operations.ts";
import { isQuestionDone } from "../exam/exam_progress.ts";
import { findSource } from "../exam/exam_store.ts";
import { topicsOfQuestion } from "../exam/section_topics.ts";
import { type NormalizedExamQuestion, textOfSelectedAnswer } from "../questions/exam_questions.ts";
import { ExplainedQuestion } from "../questions/question_text.tsx";
import { SessionMockExamTimer } from "../session/mock_exam.tsx";
import { writeMoreSessionQuizQuestions } from "../session/more_questions.ts";
import { QuestionSetFrame } from "../session/question_set_frame.tsx";
import { SessionRecap } from "../session/session_recap.tsx";
import { useSpokenQuestion } from "../session/spoken_question.ts";
import { showerOfSource, TutorAids } from "../session/tutor_aids.tsx";
import { buildExamSkinForQuiz } from "../skin/exam_skin.ts";
import { ExamSkinFrame } from "../skin/exam_skin_frame.tsx";
import { QuestionBankProgressHeader } from "../skin/question_list.tsx";
import { examActions } from "./exam_actions.ts";
import { useAnswers } from "./exam_answers.ts";
import { useExamContents } from "./exam_contents.ts";
import { useExamEnd } from "./exam_end.ts";
import { InTopBar, useExamClock, useLinkedQuestions, useTutorContext, useTutorOf } from "./exam_hooks.tsx";
import { useExamPlace } from "./exam_place.ts";
import { GradingExamView, PracticeExamDots, PracticeExamModeSwitcher, UnwrittenQuestions } from "./exam_views.tsx";
import { useLeftOutQuestions } from "./left_out_questions.tsx";
import { QuestionsOutsideCourse } from "./outside_course.tsx";
import { askTutorToExplain } from "./question_context.ts";
import { QuestionTopicDebugButton } from "./question_debug.tsx";
import { QuestionView } from "./question_view.tsx";
import { PracticeExamResultsScreen, SectionMastery } from "./results_screen.tsx";

/**
 * The import stands inside the function, so opening an exam does not by itself load these tools.
 * They are drawn just for an exam with a skin and a questionSetJson, and for a moderator.
 */
const QuestionSetTools = lazyComponent(
  async () => (await import("../question_bank/question_set_tools.tsx")).QuestionSetTools,
  null,
);

/**
 * Also imported on demand. It is drawn in a session in study mode, and not before a tutor and the
 * source are there.
 */
const SessionQuizTutor = lazyComponent(
  async () => (await import("../session/tutor/session_quiz_tutor.tsx")).SessionQuizTutor,
  null,
);

interface OpenExamProps {
  attempt: ExamAttempt;
  exam: PracticeExam;
  /**
   * This and the next field are not read here: they reach useExamPlace with the rest of the props.
   */
  initialQuestionIndex?: number;
  forceInitialQuestionIndex?: boolean;
  fromEmail?: boolean;
  isSession?: boolean;
  /**
   * While this is null or not given, the questions screen puts its buttons where the skin's frame
   * offers room. The results have no such second place.
   */
  actionsPlace?: Element | null;
  /**
   * Returns nothing to wait for, so callers go on at once while the writing runs.
   */
  onWriteRest(): void;
  onClose(): void;
}

/** An exam that has questions: the one that is asked now, and at the end the results. */
export function OpenExam(props: OpenExamProps): ReactElement {
  // Called before any branch, so this state outlives the change between the screens. What a screen
  // keeps in a useState of its own, such as struck out answers, is gone once another screen takes
  // its place.
  const state = useOpenExam(props);
  const { end } = state;
  // Grading is asked about first: while it runs, no results are drawn, even if showsResults is
  // already true.
  if (end.isGrading) return <GradingExamView count={end.toGrade} />;
  return end.showsResults ? <ExamResults {...state} /> : <ExamInProgress {...state} />;
}

/**
 * Taken from the hook's return value, so a field that is added there reaches the screens with its
 * type and needs no second declaration.
 */
type OpenExamState = ReturnType<typeof useOpenExam>;

/** What stays while the screen goes from questions to results and back. */
function useOpenExam(props: OpenExamProps) {
  const { attempt, exam, isSession } = props;
  const { examId, sourceId } = attempt;
  // Must come before place and end, which both work from these contents and not from the raw exam.
  const contents = useExamContents(exam, sourceId);
  const { questions, score, section, skipped } = contents;
  const place = useExamPlace({ ...props, contents });
  const { index, shown } = place;
  // Gets the shown questions from place, so it can't be moved above it.
  const end = useExamEnd({
    ...{ attempt, exam, isSession, questions, score, shown, skipped },
    hasSection: section !== undefined,
  });
  // Waiting for grades is no time at the exam.
  const isClockLoaded = useExamClock(attempt, exam, !end.showsResults && !end.isGrading);
  // The "!" checks nothing at run time. The index from place has to exist in the normalized
  // questions and in exam.questions alike, and the lists have to run in parallel.
  const asked = useAskedQuestion(props, questions[index]!, index);
  useLinkedQuestions(examId, exam, section !== undefined);

  // Moves on after questions were taken out, where left holds the indexes that remain. The test is
  // against undefined because 0 is a valid index: with 0 as the next one the first question is
  // shown, and only with no next one does the exam finish.
  const goOnAmong = async (left: readonly number[]) => {
    const next = place.nextAmong(left);
    if (next === undefined) await end.finish();
    else place.show(next);
  };
  // Shares goOnAmong with the actions below, so leaving out a question and those actions move on,
  // or finish, by the same rule.
  const leftOut = useLeftOutQuestions({
    ...{ attempt, exam, index, isSession, shown, skipped, goOnAmong },
    // The notice stands on the results too, so going back takes both steps: the place is set to
    // the question, and end is told that the exam goes on.
    onBack(to) {
      place.show(to);
      end.goOn();
    },
  });
  // Made last, since it works on contents, end and place of this same drawing.
  const actions = examActions({ attempt, contents, end, exam, goOnAmong, isSession, place });
  // The props are spread first, so a computed field would win over a prop of the same name.
  return { ...props, actions, asked, contents, end, isClockLoaded, leftOut, place };
}

/** The question on screen, with the ways to answer it, and who helps. */
function useAskedQuestion(
  { attempt, exam, fromEmail, isSession }: OpenExamProps,
  question: NormalizedExamQuestion,
  index: number,
) {
  const { sourceId } = attempt;
  // The record as it is kept, with the given answer and whether it is revealed. The normalized
  // question beside it has the texts and options to show.
  const stored = exam.questions[index]!;
  // Filled by the div around the question in AskedQuestion. Answers, reading aloud and the tutor's
  // aids all share it, and it is null while that div is not mounted, as on the results.
  const element = useRef<HTMLDivElement>(null);
  const hasTutor = useTutorOf(sourceId);
  const answers = useAnswers({ attempt, element, exam, fromEmail, hasTutor, index, isSession, question });
  // Looked up again only when sourceId changes. Until it is found, the session tutor and the
  // explained answer are left out.
  const source = useAsync(() => findSource(sourceId), [sourceId]);
  const spoken = useSpokenQuestion(element, question, stored, source);
  useTutorContext(exam, question);
  return { answers, element, hasTutor, question, source, spoken, stored };
}

function ExamResults({ actions, attempt, contents, end, exam, leftOut, ...state }: OpenExamState): ReactElement {
  const { hasSections, questions, recapTopics, score, section } = contents;
  const { progress } = end;
  // Answers without a grade count as unfinished as well. With 0 open and 1 ungraded the sum is 1
  // and the button resumes the test; with 0 and 0 it offers to take it again.
  const hasRemaining = score.openCount + score.ungradedCount > 0;
  return (
    <>
      <InTopBar place={state.actionsPlace}>
        <Button
          kind="quiet"
          startEnhancer={ReplayIcon}
          onClick={hasRemaining ? actions.resume : () => void actions.startAgain()}
        >
          <span className="@max-[640px]:sr-only">
            {hasRemaining ? translate("Resume test") : translate("Take test again")}
          </span>
        </Button>
        {hasSections && (
          <Button startEnhancer={ExamPadFilledIcon} onClick={() => void actions.writeNewQuiz()}>
            <span className="@max-[640px]:sr-only">{translate("New practice quiz")}</span>
          </Button>
        )}
      </InTopBar>
      <PracticeExamResultsScreen
        exam={exam}
        questions={questions}
        score={score}
        elapsedMs={state.isClockLoaded ? attempt.clock.elapsedMs() : 0}
        progressUpdateState={progress.state}
        progressUpdateSummary={progress.summary}
        section={section}
        nextSection={contents.nextSection}
        topicTitleOf={contents.topicTitleOf}
        onSkipTopic={(of) => void actions.skipTopicOf(of)}
        onAskTutor={end.leaveToTutor}
        onResumeTest={actions.resume}
        notice={leftOut.notice}
        onTryMoreQuestions={hasSections ? () => void actions.writeNewQuiz() : undefined}
        onClose={state.onClose}
        onWriteRest={() => {
          // Starts the writing first and then leaves the results without waiting, so new questions
          // can come in while the person is already back at the exam.
          state.onWriteRest();
          actions.goOnToNewQuestions();
        }}
        recap={
          state.isSession
            ? (hasMain) => (
                <SessionRecap
                  {...{ examId: attempt.examId, exam, questions, score, topics: recapTopics }}
                  isMain={!hasMain}
                  masteryCard={<SectionMastery summary={progress.summary} isOfOne={section !== undefined} />}
                  onMoreQuestions={actions.goOnToNewQuestions}
                  onDone={state.onClose}
                />
              )
            : undefined
        }
      />
    </>
  );
}

function ExamInProgress(state: OpenExamState): ReactElement {
  // All of the state is taken apart here for the bar and the frame, and is also passed on whole to
  // the question.
  const { actions, asked, attempt, contents, end, exam, isSession, place } = state;
  const { examId } = attempt;
  // An exam stored without a mode counts as one in study mode. AskedQuestion uses the same
  // default, and the two have to agree.
  const { mode = "study", questions: stored } = exam;
  // With order [0, 2, 5] and index 2, the tutor is told number 2 of 3, as indexOf gives 1 and one
  // is added. An index that is not in order would give number 0.
  const { index, order, shown } = place;
  // Decides what the bar holds: a mock exam has the timer, once its clock is loaded, and no button
  // for another mock exam. Before that the mode switcher stands there.
  const isMock = exam.attempt?.kind === "mock";
  const skin = useReactive(
    () => buildExamSkinForQuiz(exam.generationOptions, examId, isMock),
    [exam.generationOptions, examId, isMock],
    "examSkin",
  );
  const mayEditSet = useReactive(isMcatModerator, [], "mayEditSet");
  // State and not a ref: the frame reports its element after mounting, and only a new drawing can
  // then put the buttons into it.
  const [framePlace, setFramePlace] = useState<Element | null>(null);
  // Made once for both cases. Since it sits in the frame or stands alone, a skin that appears or
  // goes makes React mount the question anew, with its local state lost.
  const task = <AskedQuestion {...state} hasSkin={!!skin} />;
  return (
    <div className="@container h-full overflow-y-auto zq-clr-background-secondary">
      <InTopBar place={state.actionsPlace ?? framePlace}>
        {isSession && !isMock && (
          <Button
            kind="quiet"
            className={exam.generationStatus === "streaming" ? "invisible" : ""}
            onClick={() => void actions.startMockExam()}
          >
            {translate("Mock exam")}
          </Button>
        )}
        {isMock && state.isClockLoaded ? (
          <SessionMockExamTimer
            clock={attempt.clock}
            limitMs={exam.attempt?.limitMs ?? 0}
            onTimeUp={() => void end.finish(true)}
          />
        ) : (
          <PracticeExamModeSwitcher mode={mode} onModeChange={(next) => void actions.changeMode(next)} />
        )}
        <QuestionTopicDebugButton topics={topicsOfQuestion(asked.stored, contents.topics)} stored={asked.stored} />
        <Button onClick={() => void end.finishNow()}>{translate("Finish now")}</Button>
      </InTopBar>
      {skin ? (
        <ExamSkinFrame
          {...{ skin, mode, stored, index }}
          quizKey={examId}
          order={shown}
          isDone={contents.isDone}
          onGoTo={place.goTo}
          onPlace={setFramePlace}
          tools={exam.questionSetJson && mayEditSet && <QuestionSetTools {...{ examId, exam }} stored={asked.stored} />}
        >
          {task}
        </ExamSkinFrame>
      ) : (
        task
      )}
      {isSession && asked.hasTutor && asked.source && mode === "study" && (
        <SessionQuizTutor
          {...{ examId, source: asked.source }}
          question={forTutor(asked.question, asked.stored)}
          number={order.indexOf(index) + 1}
          total={order.length}
          quiz={{
            // Bound to the exam of this drawing, so the session tutor only has to pass its
            // request.
            addQuestions: (request) => writeMoreSessionQuizQuestions(examId, exam, request),
            setUpNewQuiz: actions.writeNewQuiz,
          }}
          onReadAloud={() => void asked.spoken.read()}
          onEndSession={() => void end.finishNow()}
        />
      )}
    </div>
  );
}

/**
 * Draws the question with the answer handlers and whatever surrounds it. The view's key is the
 * attempt number: another attempt mounts it anew, while a move to the next question keeps it.
 */
function AskedQuestion({ hasSkin, ...state }: OpenExamState & { hasSkin: boolean }): ReactElement {
  const { actions, asked, attempt, contents, end, exam, leftOut, place } = state;
  const { examId, sourceId } = attempt;
  const { mode = "study", questions: stored } = exam;
  const { questions, section, skipped } = contents;
  const { answers, hasTutor, question } = asked;
  const { index, shown } = place;
  // Questions of one set share an id, and with it their passage. In exam "e1" all questions of set
  // "s4" get "e1.s4", while question 7 without a set gets "e1.7". Without a skin it stays
  // undefined, which turns off marking and striking out.
  const passageId = hasSkin ? `${examId}.${asked.stored.questionSet?.id ?? index}` : undefined;
  // Asked for every question and not just this one, because each dot shows whether its own answer
  // is being graded.
  const gradings = useReactive(() => stored.map((_, i) => attempt.isBeingGraded(i)), [stored, attempt], "OpenExam");
  // Without a title there is no topic to skip, so the view gets no onSkipTopic.
  const topicTitle = contents.topicTitleOf(index);
  // The registry may hold no menu, in which case none is drawn.
  const { Menu: CourseScopeMenu } = courseScope();
  // The usage is recorded without waiting for it, so the chat opens at once.
  const explain = () => {
    void recordUsage("LearnPDFPageClickedShowExplanation");
    askTutorToExplain(question, asked.stored.freeResponseAnswer);
  };
  const { source } = asked;
  // Set only when the answer is revealed and the source is known. Before that the value is
  // undefined, so nothing explained is offered while the question is open.
  const explained =
    asked.stored.answerRevealed && source
      ? { surface: "ai-explanation" as const, zib: source, showSource: showerOfSource(source, exam, question, section) }
      : undefined;
  return (
    <ExplainedQuestion value={explained}>
      <div className="mx-auto flex max-w-[720px] flex-col gap-2 px-4 pt-6 empty:hidden">
        <UnwrittenQuestions exam={exam} onWriteRest={state.onWriteRest} />
        {leftOut.notice}
      </div>
      <QuestionsOutsideCourse
        sourceId={sourceId}
        questions={questions}
        isOpen={(i) => !!stored[i] && !isQuestionDone(stored[i], skipped)}
        onLeaveOut={(found) => void leftOut.leaveOutAll(found)}
      />
      <div ref={asked.element}>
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
            stored={asked.stored}
            mode={mode}
            isGrading={!!gradings[index]}
            progress={
              hasSkin ? (
                <QuestionBankProgressHeader order={shown} index={index} />
              ) : (
                <ExamProgress {...state} gradings={gradings} />
              )
            }
            topicTitle={topicTitle}
            onSkipTopic={topicTitle ? () => void actions.skipTopicOf(index) : undefined}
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
            onMove={place.move}
            onExplain={hasTutor ? explain : undefined}
            nextLabel={place.isLast && exam.generationStatus !== "streaming" ? translate("Finish") : translate("Next")}
            onNext={() => (place.isLast ? void end.finishNow() : place.move(1))}
          />
        </QuestionSetFrame>
      </div>
      {state.isSession && mode === "study" && asked.stored.answerRevealed && (
        <TutorAids
          key={question.id}
          {...{ asked: asked.element, exam, question, section, hasTutor }}
          isMissed={contents.score.results[index] === "wrong"}
          onExplained={asked.spoken.addExplanation}
        />
      )}
    </ExplainedQuestion>
  );
}

/**
 * Picks just the parts of the state that the dots need. The gradings are passed in, so they are
 * not watched a second time.
 */
interface ExamProgressProps extends Pick<OpenExamState, "contents" | "exam" | "place"> {
  gradings: readonly boolean[];
}

function ExamProgress({ contents, exam, gradings, place }: ExamProgressProps): ReactElement {
  // Dots count positions in order, while goTo and the stored questions take indexes, so both
  // callbacks translate.
  const { goTo, index, order } = place;
  return (
    <PracticeExamDots
      count={order.length}
      current={order.indexOf(index)}
      stateOf={(n) => {
        // With order [0, 2, 5], dot 1 stands for question 2. A question in order that is no longer
        // shown keeps its dot, marked as skipped, so the other dots don't shift.
        const i = order[n]!;
        return {
          isSkipped: !contents.isShown(i),
          isAnswered: isQuestionDone(exam.questions[i]!, contents.skipped),
          isLoading: !!gradings[i],
        };
      }}
      onGoTo={(n) => goTo(order[n]!)}
    />
  );
}

function forTutor(question: NormalizedExamQuestion, stored: PracticeExamQuestion): LessonTutorQuestion {
  // The right answer goes along even before it is revealed; submitted tells the tutor which of the
  // two is the case. As the student's answer the text of the chosen option comes first, and what
  // was typed is used only when there is none.
  const { answers, questionText, sampleAnswer } = question;
  return {
    ...{ active: true, question: questionText, correctAnswer: sampleAnswer, submitted: !!stored.answerRevealed },
    options: answers.map(({ text }) => text),
    studentAnswer: textOfSelectedAnswer(answers, stored.selectedAnswerId) ?? stored.freeResponseAnswer,
  };
}
