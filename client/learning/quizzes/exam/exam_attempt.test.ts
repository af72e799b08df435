/*
 * Tests how an exam attempt holds answers, stores them and has them graded. A helper builds each
 * attempt over a reactive exam and a small store that writes to it a moment later, so a test can
 * change the exam while a write is under way. The tests then compare what the attempt shows with
 * what the store holds, for typed words, choices, modes and grades.
 */
import { expect, test, vi } from "vitest";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { ExamAttempt, type Grader } from "./exam_attempt.ts";
import { withoutAttempt } from "./exam_operations.ts";
import type { ExamStore } from "./exam_store.ts";

// Vitest hoists this call above the imports, so the attempt gets this clock, which does nothing,
// when it is constructed.
vi.mock("./exam_clock.ts", () => ({
  ExamClock: class {
    save = async () => {};
    stop = async () => {};
  },
}));

const typed = (question: string): PracticeExamQuestion => ({ type: "free_response", question, sample_answer: "x" });

/**
 * The default grader rejects, so a test that needs a grade has to pass its own. The returned
 * stored() reads the questions afresh at each call.
 */
function open(questions: PracticeExamQuestion[], grade: Grader = async () => Promise.reject(new Error("overloaded"))) {
  const exam = new ReactiveVar<PracticeExam>(
    {
      ...{ examName: "Quiz", questions, learnPdfZibId: "source", learnPdfSectionId: "", generationOptions: {} },
      ...{ generationStatus: "completed", currentQuestionIndex: 0, updatedAt: 1 },
    },
    Object.is,
  );
  const store = {
    readReactive: () => exam.get(),
    change: vi.fn(async (_examId, _sourceId, change) => {
      // The change is applied after a turn of the timer, to the exam as it stands then. Questions
      // added during the wait are therefore kept.
      await new Promise((resolve) => setTimeout(resolve));
      exam.set(change(exam.getNonReactive(), undefined as never));
    }),
  } satisfies Partial<ExamStore>;
  const attempt = new ExamAttempt("exam", "source", grade, store as unknown as ExamStore);
  return { attempt, exam, store, stored: () => exam.getNonReactive().questions };
}

test("answers show at once, and all of them reach the exam while questions are added to it", async () => {
  const { attempt, exam, stored } = open([typed("0")]);
  const answers: Promise<void>[] = [];
  // Question n + 1 is added only after answer n is given, so each index exists when it is
  // answered. The exam ends with 21 questions, of which 20 have an answer.
  for (let n = 0; n < 20; n++) {
    answers.push(attempt.answer(n, { selectedAnswerId: `a-${n}-correct` }));
    expect(attempt.examNow()?.questions[n]?.selectedAnswerId).toBe(`a-${n}-correct`);
    exam.set({ ...exam.getNonReactive(), questions: [...stored(), typed(String(n + 1))] });
  }
  await Promise.all(answers);
  expect(stored().filter(({ selectedAnswerId }) => selectedAnswerId)).toHaveLength(20);
});

test("typed words wait for a pause, but not for the window that closes", async () => {
  const { attempt, store, stored } = open([typed("0")]);
  attempt.type(0, "Wat");
  attempt.type(0, "Water");
  // Both keys come within one synchronous run, so no timer can have fired yet. The second draft
  // replaces the first under index 0, which is why one write is enough.
  expect(store.change).not.toHaveBeenCalled();
  await attempt.flush();
  expect(store.change).toHaveBeenCalledOnce();
  expect(stored()[0]?.freeResponseAnswer).toBe("Water");
});

test("what is stored stays on screen until the reading of the exam has it too", async () => {
  const { attempt, exam, store } = open([typed("0")]);
  const before = exam.getNonReactive();
  // This reading is held at the old exam while the store moves on. What the attempt shows in
  // between must come from the changes it remembers itself.
  const late = new ReactiveVar(before, Object.is);
  store.readReactive = () => late.get();
  attempt.type(0, "Water");
  await attempt.flush();
  await attempt.changeMode("test");
  expect(attempt.examNow()).toMatchObject({ mode: "test", questions: [{ freeResponseAnswer: "Water" }] });
  // The copy carries the updatedAt of the last write, so the attempt counts both its changes as
  // seen and stops applying them. Otherwise "Water" would be laid over the new question.
  late.set({ ...exam.getNonReactive(), questions: [typed("changed elsewhere")] });
  expect(attempt.examNow()?.questions).toEqual([typed("changed elsewhere")]);
});

test("at most four answers are graded at a time, and one that can't be graded keeps its words and has no grade", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  let running = 0;
  let most = 0;
  const { attempt, stored } = open(
    Array.from({ length: 10 }, (_, n) => typed(String(n))),
    async ({ questionText, studentAnswer }) => {
      // Counted before the first await, so the peak includes each grading that has started and not
      // ended.
      most = Math.max(most, ++running);
      await new Promise((resolve) => setTimeout(resolve));
      running--;
      if (questionText === "3") throw new Error("overloaded");
      return { studentAnswer, isRight: true, grade: "RIGHT", feedback: "", rightPart: "", wrongPart: "" };
    },
  );
  // These drafts need no pause to pass: gradeTyped flushes them before it grades.
  for (let n = 0; n < 10; n++) attempt.type(n, `Answer ${n}`);
  await attempt.gradeTyped(attempt.ungraded());
  expect(most).toBe(4);
  // The failed grading stores nothing, so question 3 is still ungraded and could be sent again.
  expect(attempt.ungraded()).toEqual([3]);
  expect(stored()[3]?.freeResponseAnswer).toBe("Answer 3");
});

test("a grade that comes after the attempt has ended is dropped", async () => {
  let answer: (() => void) | undefined;
  const { attempt, exam, stored } = open([typed("0")], async ({ studentAnswer }) => {
    // The grader hangs until the test calls the captured resolver, which leaves time to end the
    // attempt in between.
    await new Promise<void>((resolve) => (answer = resolve));
    return { studentAnswer, isRight: true, grade: "RIGHT", feedback: "", rightPart: "", wrongPart: "" };
  });
  attempt.type(0, "Water");
  const grading = attempt.gradeTyped([0]);
  // The words are stored before grading begins, so the resolver is not there right after the call.
  await vi.waitFor(() => expect(answer).toBeDefined());
  // The grade is filed under the attempt number read before grading. When the exam's number is
  // another by then, the patch is left out of the write.
  exam.set(withoutAttempt(exam.getNonReactive()));
  answer!();
  await grading;
  expect(stored()[0]).toEqual(typed("0"));
});

test("an answer that is shown stays, whatever another window still sends, and counts for its topics once", async () => {
  const question = { ...typed("0"), freeResponseAnswer: "Water", answerRevealed: true };
  const { attempt, exam, stored } = open([question, { ...typed("1"), selectedAnswerId: "a", answerLocked: true }]);
  // A valid answer would remove completedAt, so its staying at 5 shows that none of the patches
  // below counted as one.
  exam.set({ ...exam.getNonReactive(), completedAt: 5 });
  attempt.type(0, "Air");
  // Revealing again is stripped of both its fields, which leaves an empty patch; that is how the
  // topics are not counted twice.
  await attempt.answer(0, { answerRevealed: true, needToUpdateMainMasteryTracking: true });
  // This question is locked but not revealed, and a lock turns away choices only.
  await attempt.answer(1, { selectedAnswerId: "b" });
  expect(stored()).toEqual([question, { ...typed("1"), selectedAnswerId: "a", answerLocked: true }]);
  expect(exam.getNonReactive().completedAt).toBe(5);
});
