/*
 * Runs SpokenGrading against a made-up card and practice on a fake clock. What is said, graded or
 * skipped goes into one list, so the tests check the order as well as the content.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { GradeWord } from "#client/records/grades.ts";
import { SpokenGrading } from "./spoken_grading.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The defaults describe a revealed card with a suggested grade, an audible voice and no advancing;
 * each test changes only what it is about.
 */
function practise({ answer = "Paris", advances = false, isHeard = true, isUndecided = false, forgotScreen = false }) {
  const done: string[] = [];
  const card = {
    ...{ revealed: true, forgotScreen, answer },
    rate(grade?: GradeWord) {
      // Only a call without a grade is undecided, so asking for "forgot" still gives a rating.
      if (!grade && isUndecided) return "pick-a-grade" as const;
      return { word: "Got it.", apply: () => done.push(`graded ${grade ?? "as suggested"}`) };
    },
  };
  const grading = new SpokenGrading({
    card: () => card,
    async say(text) {
      done.push(text);
      return isHeard;
    },
    goOn: () => done.push("went on"),
    clearInput() {},
    advancesByItself: () => advances,
  });
  return { done, grading };
}

test("an answer is read with its grade, which waits for a word unless the student wants it otherwise", async () => {
  const waiting = practise({});
  await waiting.grading.readAnswerAndSuggestGrade();
  // Far longer than any pause in the grading, so a grade that came by itself would show up.
  await vi.advanceTimersByTimeAsync(5000);
  expect(waiting.done).toEqual(["Got it. Paris. Say next."]);
  await waiting.grading.rateCardBySpeech("suggested");
  expect(waiting.done.at(-1)).toBe("graded as suggested");

  const advancing = practise({ answer: "Who knows?", advances: true });
  // Not awaited: the promise waits for the fake clock, which moves only in the lines below.
  void advancing.grading.readAnswerAndSuggestGrade();
  // The grade is due 300 ms after the reading, so at 299 the list still has only the answer. That
  // ends with its own question mark and gets no full stop.
  await vi.advanceTimersByTimeAsync(299);
  expect(advancing.done).toEqual(["Got it. Who knows?"]);
  await vi.advanceTimersByTimeAsync(1);
  expect(advancing.done.at(-1)).toBe("graded as suggested");
});

test("nothing is graded by itself after an answer that nobody could hear", async () => {
  const { done, grading } = practise({ advances: true, isHeard: false });
  void grading.readAnswerAndSuggestGrade();
  await vi.advanceTimersByTimeAsync(5000);
  expect(done).toEqual(["Got it. Paris."]);
});

test("of two grades that follow each other the second counts", async () => {
  const { done, grading } = practise({});
  void grading.rateCardBySpeech("good");
  // The first grade would be applied at 500 ms. The second begins a new turn at 400, so the first
  // gives up and "easy" follows at 900.
  await vi.advanceTimersByTimeAsync(400);
  void grading.rateCardBySpeech("easy");
  await vi.advanceTimersByTimeAsync(5000);
  expect(done).toEqual(["graded easy"]);
});

test("without a suggestion the tutor asks for a grade once, and then takes the card as forgotten", async () => {
  const { done, grading } = practise({ isUndecided: true });
  // This call only asks and has no pause, so it can be awaited without moving the clock.
  await grading.rateCardBySpeech("suggested");
  void grading.rateCardBySpeech("suggested");
  await vi.advanceTimersByTimeAsync(5000);
  expect(done).toEqual(["Say forgot, hard, good or easy.", "Got it.", "graded forgot"]);
});

test("a card that was given up takes no grade", async () => {
  const { done, grading } = practise({ forgotScreen: true });
  // A named grade is answered with a hint; "suggested" on the next line goes on without grading.
  await grading.rateCardBySpeech("easy");
  await grading.rateCardBySpeech("suggested");
  expect(done).toEqual(['Say "next" to go on.', "went on"]);
});
