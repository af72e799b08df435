/*
 * Builds the handlers for what happens to an exam as a whole: another mode, a skipped topic, a new
 * attempt or a mock exam. They work on the exam, contents and place of one render, write through
 * the attempt or the store, and then move the place on screen and the stage held by `end`. Where
 * an attempt is replaced, the old one is flushed first, and the screen moves after the store has
 * changed.
 */
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { skipTopics } from "../../plan/state/plan_sections.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import { attemptNumberOf, learnPdfPageClearPracticeExamAttemptState, withoutAttempt } from "../exam/exam_operations.ts";
import { isQuestionAnswered } from "../exam/exam_progress.ts";
import { examStore } from "../exam/exam_store.ts";
import { topicsOfQuestion } from "../exam/section_topics.ts";
import { clozeOf } from "../questions/cloze_answer.ts";
import { limitOfMockExam } from "../session/mock_exam.tsx";
import { rememberSessionMode } from "../session/session_mode.ts";
import type { ExamContents } from "./exam_contents.ts";
import type { useExamEnd } from "./exam_end.ts";
import type { ExamPlace } from "./exam_place.ts";

interface ExamOnScreen {
  attempt: ExamAttempt;
  exam: PracticeExam;
  contents: ExamContents;
  place: ExamPlace;
  end: ReturnType<typeof useExamEnd>;
  isSession?: boolean;
  /** The question on screen is asked no more. */
  goOnAmong(left: readonly number[]): Promise<void>;
}

/** What can be done with an exam as a whole, apart from answering and ending it. */
export function examActions({ attempt, contents, end, exam, goOnAmong, isSession, place }: ExamOnScreen) {
  const { examId, sourceId } = attempt;
  const { questions: stored } = exam;
  const { isDone, isShown, score, topics } = contents;
  const { index, order, show, shown } = place;
  return {
    async changeMode(next: "study" | "test"): Promise<void> {
      if (isSession) rememberSessionMode(next);
      void recordUsage(next === "test" ? "LearnPDFQuizTestModeChosen" : "LearnPDFQuizLearnModeChosen");
      await attempt.changeMode(next);
      if (next === "test") return;
      // Study mode shows the answer to what is answered.
      for (const [i, question] of stored.entries()) {
        // One pick answers a choice, but a sentence with blanks counts when all are filled: [1,
        // null] stays hidden and can be completed. Typed answers are not revealed here.
        const isChosen = question.selectedAnswerId || (clozeOf(question) && isQuestionAnswered(question));
        if (isChosen && !question.answerRevealed) void attempt.answer(i, { answerRevealed: true });
      }
    },

    async skipTopicOf(of: number): Promise<void> {
      const asked = topicsOfQuestion(stored[of]!, topics);
      // Without a topic there is no path to skip, so nothing is stored and the question stays.
      if (asked.length === 0) {
        toast.info(translate("This question is not linked to a topic yet, so it cannot be skipped."));
        return;
      }
      void recordUsage("LearnPDFPageClickedSkipTopicInQuiz");
      const paths = asked.map(({ path }) => path);
      await skipTopics(sourceId, exam.learnPdfSectionId, paths, "quiz");
      // The screen moves on just when the skipped question is the one in front.
      if (of !== index || end.showsResults) return;
      // `isShown` and `topics` date from before the skip, so the new paths are compared here by
      // hand. A question with several topics drops out as soon as one of them is among the paths.
      const isLeft = (i: number) =>
        isShown(i) && !topicsOfQuestion(stored[i]!, topics).some(({ path }) => paths.includes(path));
      await goOnAmong(order.filter(isLeft));
    },

    // The stored attempt is cleared before `goOn`: at the stage "answering" the results still show
    // as long as the exam itself says so.
    async startAgain(): Promise<void> {
      await attempt.flush();
      await learnPdfPageClearPracticeExamAttemptState(examId, sourceId);
      show(0);
      end.forgetProgress();
      end.goOn();
    },

    resume(): void {
      // An answer without a grade is not done, so this can lead back to it. When all are done it
      // starts at 0.
      show(shown.find((i) => !isDone(i)) ?? 0);
      end.goOn();
    },

    /** To questions that are being written, and will stand behind all others. */
    goOnToNewQuestions(): void {
      // One past the last place: with ten questions, 0 to 9, this is 10, where the next one will
      // appear.
      show(stored.length);
      end.goOn();
    },

    async startMockExam(): Promise<void> {
      const text = translate("Start a mock exam? Its time runs at once, and your answers so far go.");
      // With ten questions shown and ten open nothing would be lost, so nobody is asked.
      const hasAnswers = score.openCount < shown.length;
      if (hasAnswers && !(await confirmUser(text, { acceptButtonLabel: translate("Start mock exam") }))) return;
      await attempt.flush();
      // The change works on the exam as the store has it then, and the time limit counts just the
      // questions shown.
      await examStore.change(examId, sourceId, (present) => asMockExam(present, shown.length));
      show(0);
    },

    /** Answers whether there was something to choose. */
    async writeNewQuiz(): Promise<boolean> {
      const { startNewQuiz } = await import("../setup/new_quiz.ts");
      return startNewQuiz(sourceId, contents.section?.sectionId);
    },
  };
}

/** A new attempt with a limit, and all answers at its end. */
function asMockExam(exam: PracticeExam, questionCount: number): PracticeExam {
  // Taking `completedAt` out keeps the end of the former attempt from the new one.
  const { completedAt, ...begun } = withoutAttempt(exam);
  return {
    ...begun,
    mode: "test",
    attempt: { kind: "mock", number: attemptNumberOf(begun), limitMs: limitOfMockExam(exam, questionCount) },
  };
}
