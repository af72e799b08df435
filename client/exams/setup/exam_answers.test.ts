import { expect, test } from "vitest";
import { answersOf, configOf, type ExamAnswers, slidesOf } from "./exam_answers.ts";

const answers: ExamAnswers = { ...answersOf(undefined), examDate: new Date(2030, 0, 1) };

test("only questions that matter are asked", () => {
  const first = slidesOf(answers, { isExisting: false, overdueCards: 0, documentCount: 1 });
  expect([first[0], first.includes("catch-up"), first.includes("mastery")]).toEqual(["welcome", false, true]);
  const without = slidesOf(
    { ...answers, hasFinalReview: false },
    { isExisting: false, overdueCards: 40, documentCount: 2 },
  );
  expect(without.slice(0, 3)).toEqual(["welcome", "content", "exam-date"]);
  expect([without.includes("catch-up"), without.includes("mastery")]).toEqual([true, false]);
  const ofSome = slidesOf({ ...answers, documentIds: [] }, { isExisting: false, overdueCards: 0, documentCount: 2 });
  expect(ofSome.slice(1, 4)).toEqual(["content", "content-select", "deck-name"]);
});

test("without the last review cards can't be asked until they are known, whatever that switch says", () => {
  expect(configOf({ ...answers, hasFinalReview: false })).toMatchObject({
    enableRetrievabilityPeriod: false,
    enableMasteryGuarantee: false,
  });
  expect(configOf({ ...answers, examDate: undefined })).toBeUndefined();
});

test("an exam that is set up anew keeps what nobody asks for, and loses a catch-up that was not chosen again", () => {
  const catchUpPeriod = { dailyGoalMin: 5, dailyGoalMax: 90, untilDateString: "Tue Jan 01 2030" };
  const existing = { ...configOf(answers)!, eventColorHue: 12, catchUpPeriod };
  const config = configOf({ ...answersOf(existing), goal: { min: 7, max: 12 } }, existing);
  expect(config).toMatchObject({ eventColorHue: 12, dailyGoalRangeMin: 7, dailyGoalRangeMax: 12 });
  expect(config!.catchUpPeriod).toBeUndefined();
});
