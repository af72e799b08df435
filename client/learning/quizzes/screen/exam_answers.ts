/*
 * Turns a pick, filled blanks or typed words into fields of the stored question and, in study
 * mode, shows the answer and reacts to it. Test mode stores picks and blanks without a reaction.
 * Typed words are graded first, then revealed, then reacted to, because the reaction needs the
 * final result. `stored` belongs to the render, so after a wait the result is read from
 * `attempt.examNow()`.
 */
import { type RefObject, useRef } from "react";
import { studySession } from "#client/cards/needs.ts";
import { advanceRunStreak } from "#client/cards/streaks/milestones.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { playLessonSound } from "../../lessons/player/lesson_sounds.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import { clozeOf } from "../questions/cloze_answer.ts";
import { type NormalizedExamQuestion, resultOf } from "../questions/exam_questions.ts";
import { requestFollowUpQuestion } from "../session/follow_ups.ts";

interface QuestionOnScreen {
  attempt: ExamAttempt;
  exam: PracticeExam;
  index: number;
  question: NormalizedExamQuestion;
  element: RefObject<HTMLElement | null>;
  isSession?: boolean;
  fromEmail?: boolean;
  /** The tutor helps on until there is an answer that can be judged. */
  hasTutor: boolean;
}

/** Names the notice of an answer that waits for its grade. */
const UNGRADED = "ungradedAnswer";

/** The ways to answer the question on screen. */
export function useAnswers(props: QuestionOnScreen) {
  const { attempt, element, exam, fromEmail, index, isSession, question } = props;
  const { mode = "study", questions: stored } = exam;
  // A ref, so the run goes on from question to question while the hook stays mounted, and a change
  // draws nothing anew.
  const numRightInARow = useRef(0);

  const recordAnswer = () => {
    void recordUsage("viewCardInQueueGiveFeedback");
    void recordUsage("LearnPDFAnsweredQuizQuestion");
    if (fromEmail) void recordUsage("LearnPDFAnsweredQuizQuestionFromEmail");
  };

  const select = (selectedAnswerId: string) => {
    const { answerLocked, answerRevealed } = stored[index]!;
    // In test mode a pick may be changed until the answer is locked or revealed.
    if (answerRevealed || answerLocked) return;
    recordAnswer();
    const isStudy = mode === "study";
    // In study mode the pick and the reveal are one write, so no stored state has the pick without
    // its answer shown.
    void attempt.answer(index, {
      selectedAnswerId,
      needToUpdateMainMasteryTracking: true,
      ...(isStudy && { answerRevealed: true }),
    });
    // An id that no option has counts as wrong and gives `react` no words.
    const chosen = question.answers.find(({ id }) => id === selectedAnswerId);
    if (isStudy) react(chosen?.isCorrect === true, chosen?.text);
  };

  /** Half a sentence is kept too, and counts as open. */
  const fill = async (examResponse: (number | null)[]) => {
    if (stored[index]!.answerRevealed || stored[index]!.answerLocked) return;
    await attempt.answer(index, { examResponse, needToUpdateMainMasteryTracking: true });
    // `stored` may not have the new response yet, so it is laid over the question before judging.
    // For answers 1 and 0, [1, null] is open and ends here, while [1, 0] is right and goes on.
    const filled = resultOf({ ...stored[index]!, examResponse }, index);
    if (filled === "open") return;
    recordAnswer();
    if (mode !== "study") return;
    await attempt.answer(index, { answerRevealed: true });
    // With the options higher/lower and water/iron, [1, 1] becomes "lower, iron".
    const words = clozeOf(stored[index]!)?.blanks.map(({ options }, n) => options[examResponse[n] ?? -1]);
    react(filled === "right", words?.join(", "));
  };

  /** In a guided quiz an answer earns something, or leads to a question that goes into it. */
  const react = (isRight: boolean, answer?: string) => {
    const { milestone, streak } = advanceRunStreak(numRightInARow.current, isRight);
    numRightInARow.current = streak;
    if (milestone) toast.success(translate("{{count, number}} right answers in a row", { count: milestone }));
    if (!isSession) return;
    playLessonSound(isRight ? "correct" : "wrong");
    // Giving up has no words, so it is not counted as an answered question.
    if (answer) void recordUsage("SessionQuizAnsweredQuestion");
    void recordUsage(isRight ? "LearnPDFQuizAnsweredCorrectly" : "LearnPDFQuizAnsweredIncorrectly");
    if (isRight) void studySession().awardXPFromAnswer(rightOption());
    else void requestFollowUpQuestion(attempt.examId, exam, index, answer ?? "I don't know");
  };

  /** Nothing where there are no options to choose from. */
  const rightOption = () => {
    // Relies on the radios standing in the order of `question.answers`. Without a right option the
    // place is -1, which finds no element and gives null.
    const place = question.answers.findIndex(({ isCorrect }) => isCorrect);
    return element.current?.querySelectorAll("[role=radio]")[place] ?? null;
  };

  const submitOrGiveUp = async () => {
    const { answerRevealed, freeResponseAnswer = "" } = stored[index]!;
    // While a grade is on its way, a second press does nothing.
    if (mode !== "study" || answerRevealed || attempt.isBeingGraded(index)) return;
    if (freeResponseAnswer.trim()) await attempt.gradeTyped([index], false);
    // Blank text is "open", not "ungraded", so it goes straight to `reveal` and counts as given
    // up.
    if (resultNow() === "ungraded" && isSession && props.hasTutor) {
      const action = { label: translate("Show the answer"), run: () => void reveal() };
      toast.error(translate("Could not grade your answer."), { id: UNGRADED, action });
    } else await reveal();
  };

  const resultNow = () => resultOf(attempt.examNow()?.questions[index] ?? stored[index]!, index);

  const reveal = async () => {
    toast.dismiss(UNGRADED);
    // Another answer may have been graded since this was offered.
    if (attempt.examNow()?.questions[index]?.answerRevealed) return;
    recordAnswer();
    // Must come before the reaction: an empty answer turns from open to wrong just by being
    // revealed.
    await attempt.answer(index, { answerRevealed: true, needToUpdateMainMasteryTracking: true });
    reactToTyped();
  };

  const reactToTyped = () => {
    const result = resultNow();
    // Without a grade there is no reaction, so the run stays as it is. `gradeAgain` can make up
    // for it later without reacting twice.
    if (result !== "ungraded") react(result === "right", stored[index]!.freeResponseAnswer?.trim() || undefined);
  };

  /** An answer that nobody could judge when the right one was shown. */
  const gradeAgain = async () => {
    await attempt.gradeTyped([index], false);
    if (resultNow() === "ungraded") toast.error(translate("Could not grade your answer."));
    else reactToTyped();
  };

  return { select, fill, submitOrGiveUp, gradeAgain };
}
