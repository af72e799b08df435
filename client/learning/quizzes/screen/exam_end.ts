/*
 * Leads an attempt from answering, through grading where typed answers need it, to its results,
 * and back to the questions on request. `finish` lets one run through at a time. `endAttempt` then
 * gives up open questions if asked to, grades, credits a running session and last updates the
 * progress of topics. The module keeps the id of an exam whose results were left for the tutor, so
 * that they show again when the screen is mounted anew.
 */
import { useEffect, useRef, useState } from "react";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { studySession } from "#client/cards/needs.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { DONT_KNOW_ANSWER_ID, type PracticeExam } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import { areResultsShown, isQuestionAnswered } from "../exam/exam_progress.ts";
import { type ExamScore, examScore } from "../exam/exam_score.ts";
import { findSource } from "../exam/exam_store.ts";
import { finishAttempt, type ProgressUpdateSummary } from "../exam/finish_attempt.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { plainQuestion } from "../questions/plain_question.ts";
import { saveMissedQuestionFlashcards, wordsForMadeCards } from "../session/missed_cards.ts";
import type { ProgressUpdateState } from "./results_screen.tsx";

/** Its results were on screen when the tutor came. Whoever goes back sees them again, also where questions are left. */
let discussedExamId: string | undefined;

interface ExamToEnd {
  attempt: ExamAttempt;
  exam: PracticeExam;
  questions: readonly NormalizedExamQuestion[];
  /** The questions that are not skipped. */
  shown: readonly number[];
  /**
   * Bullets of the outline, as `examScore` takes them, whereas `shown` holds places of questions.
   */
  skipped: ReadonlySet<number>;
  score: ExamScore;
  hasSection: boolean;
  isSession?: boolean;
}

/** From the last question to the results: what was typed is graded, and topics get what was answered. */
export function useExamEnd({ attempt, exam, hasSection, isSession, questions, score, shown, skipped }: ExamToEnd) {
  const { examId, sourceId } = attempt;
  const { mode = "study", questions: stored } = exam;
  const isMock = exam.attempt?.kind === "mock";
  // The id is read at the first render and cleared by the effect after it, so it brings the
  // results back for one visit.
  const [stage, setStage] = useState<"answering" | "grading" | "finished">(
    examId === discussedExamId ? "finished" : "answering",
  );
  useEffect(() => {
    discussedExamId = undefined;
  }, []);
  // A dialog or timer may still hold the `finish` of an older render. The ref lets it see the
  // present stage.
  const latestStage = useLatestRef(stage);
  // A ref changes at once. State would change with the next render, too late for a second press
  // right after the first.
  const isFinishing = useRef(false);
  const [toGrade, setToGrade] = useState(0);
  const [progress, setProgress] = useState<{ state: ProgressUpdateState; summary?: ProgressUpdateSummary }>({
    state: "idle",
  });
  // While grading runs, no results show, even if the stored exam already counts as ended.
  const showsResults = stage === "finished" || (stage === "answering" && areResultsShown(exam));

  /** `isSubmission`: what is still open is given up. */
  const finish = async (isSubmission = false) => {
    // Time may run out while a question about finishing is open, and Enter may be pressed twice.
    if (isFinishing.current || latestStage.current !== "answering") return;
    isFinishing.current = true;
    // When the first flush fails, the stage is still "answering", and finishing can be tried
    // again.
    try {
      await endAttempt(isSubmission);
    } finally {
      isFinishing.current = false;
    }
  };

  const endAttempt = async (isSubmission: boolean) => {
    // Skipped questions are not in `shown` and stay untouched. The writes are not awaited one by
    // one; the flush follows them.
    if (isSubmission) for (const i of shown) if (score.results[i] === "open") void giveUp(i);
    await attempt.flush();
    const ungraded = attempt.ungraded();
    setToGrade(ungraded.length);
    if (ungraded.length > 0) setStage("grading");
    try {
      await attempt.gradeTyped(ungraded);
      await attempt.flush();
    } finally {
      // Also when grading fails, so nobody is left at the grading stage.
      setStage("finished");
    }
    // This `score` is from the render, before anything was given up, so zero means that no
    // question was left open by the student.
    if (score.openCount === 0) void recordUsage("LearnPDFFinishedQuiz");
    if (isMock) void recordUsage("LearnPDFMockExamSubmitted");
    const taken = attempt.examNow();
    if (isSession && taken) {
      // Counted anew, since the older `score` knows neither the grades nor what was given up.
      const final = examScore(taken, skipped);
      void noteInSession(taken, final, attempt.clock.elapsedMs());
      // Study mode has counted and rewarded each answer when it came.
      const given = taken.questions.flatMap((each, i) =>
        each.needToUpdateMainMasteryTracking && !each.answerRevealed && isQuestionAnswered(each) ? i : [],
      );
      for (const _ of given) void recordUsage("SessionQuizAnsweredQuestion");
      // Of eight answers given, six of them right, eight are recorded as answered and six points
      // are awarded.
      const earned = given.filter((i) => final.results[i] === "right");
      if (earned.length > 0) studySession().awardXP(earned.length);
      const missed = questions.filter(({ index: i }) => final.results[i] === "wrong");
      // In study mode one asks for them.
      if (mode === "test" && missed.length > 0) void saveCardsOf(missed);
    }
    setProgress({ state: hasSection || exam.sourceSectionIdByBulletNumber ? "loading" : "idle" });
    // The results are on screen by now. A failure here is reported and just leaves them without
    // progress.
    try {
      const summary = await finishAttempt(examId, sourceId);
      setProgress({ state: summary ? "ready" : "idle", summary });
    } catch (error) {
      reportErrorToSentry("Practice exam progress update failed", { extra: { error, examId } });
      setProgress({ state: "idle" });
    }
  };

  const saveCardsOf = async (missed: readonly NormalizedExamQuestion[]) => {
    const count = await saveMissedQuestionFlashcards(exam, missed);
    if (count) toast.success(wordsForMadeCards(count));
  };

  const giveUp = (of: number) => {
    const isChoice = stored[of]!.type === "multiple_choice";
    // Text may have been typed since `score` was counted. It is not given up but left to the
    // grading.
    const isTyped = attempt.examNow()?.questions[of]?.freeResponseAnswer?.trim();
    if (isTyped) return undefined;
    return attempt.answer(of, {
      ...(isChoice && { selectedAnswerId: DONT_KNOW_ANSWER_ID }),
      answerRevealed: true,
      needToUpdateMainMasteryTracking: true,
    });
  };

  const finishNow = async () => {
    void recordUsage("LearnPDFPageClickedFinishNow");
    if (exam.generationStatus === "streaming") {
      toast.info(translate("Please wait for question generation to finish."));
      return;
    }
    // Questions without a result are not counted. Ten results with three open are shown as 7/10.
    const total = score.results.filter((result) => result).length;
    const question = translate(
      "You haven't answered all questions yet ({{answered, number}}/{{total, number}}). Are you sure you want to finish now?",
      { answered: total - score.openCount, total },
    );
    const buttons = {
      acceptButtonLabel: translate("Yes, finish now"),
      cancelButtonLabel: translate("Keep practicing"),
    };
    // For a mock exam, what is open is given up. Otherwise open questions stay open, and `goOn`
    // can lead back to them.
    if (score.openCount === 0 || (await confirmUser(question, buttons))) await finish(isMock);
  };

  return {
    ...{ finish, finishNow, progress, showsResults, toGrade },
    isGrading: stage === "grading",
    /** To its questions. */
    goOn(): void {
      discussedExamId = undefined;
      setStage("answering");
    },
    forgetProgress: () => setProgress({ state: "idle" }),
    /** The tutor takes the place of the results. */
    leaveToTutor(): void {
      // Two marks for two places: this one keeps the stored answers from being cleared when the
      // screen closes, the id below shows the results at the next mount.
      attempt.isDiscussed = true;
      discussedExamId = examId;
    },
  };
}

/** What was done goes into the log of a study session that runs. Its tutor reads that: what is private has no name there. */
async function noteInSession(
  { examName, learnPdfZibId, questions }: PracticeExam,
  score: ExamScore,
  elapsedMs: number,
): Promise<void> {
  // Outside a running session there is no log to write to.
  if (!Tracker.nonreactive(() => studySession().current())) return;
  const source = await findSource(learnPdfZibId);
  // A source that can't be found is treated as private.
  const isPrivate = !source || isAnyPrivate([source]);
  const missed = questions
    .filter((_, i) => score.results[i] === "wrong")
    .map(({ question }) => plainQuestion(question));
  // A private exam is called just "Quiz". Short attempts count as a minute: 20 seconds round to 0
  // and become 1, while 150 seconds become 3.
  const text = translate("{{name}}: {{correct, number}}/{{total, number}} in {{minutes, number}} min.", {
    ...{ name: isPrivate ? translate("Quiz") : examName, correct: score.correctCount, total: score.totalQuestions },
    minutes: Math.max(1, Math.round(elapsedMs / 60_000)),
  });
  // Three missed questions at most, and for a private source none are passed on.
  const detail = translate("Missed: {{questions}}", { questions: missed.slice(0, 3).join(" | ") });
  studySession().appendActivity(text, missed.length > 0 && !isPrivate ? { detail } : {});
}
