/*
 * Checks the rules that lie between the answers of the exam setup and the exam that is stored.
 * Most cases are plain function calls on one shared set of answers, which each test copies and
 * varies, so no test depends on another. They cover which slides come and in what order, the way
 * from answers to a configuration and back, when a goal is kept, and how documents, lectures and
 * names are worked out. Only the last test opens an outline.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import {
  answersOf,
  configOf,
  type ExamAnswers,
  keptGoalOf,
  learningConfigOf,
  slideAfter,
  slidesOf,
  withWish,
} from "./exam_answers.ts";
import { chosenIdsOf, defaultExamName, sourceIdsOf } from "./exam_content.ts";
import { withPresentGoal } from "./goal_options.ts";

/**
 * Months count from 0, so this is 1 December 2029. It is passed in wherever a result depends on
 * the present day, which keeps the tests free of the real clock. The exam is 31 days later, on 1
 * January.
 */
const today = new Date(2029, 11, 1);
const answers: ExamAnswers = { ...answersOf(undefined, today), examDate: new Date(2030, 0, 1) };
/**
 * A new exam on a single document with nothing overdue. Tests spread it and change only what they
 * are about.
 */
const firstExam = { isExisting: false, overdueCards: 0, documentCount: 1 };

test("only questions that matter are asked", () => {
  const first = slidesOf(answers, firstExam);
  expect([first[0], first.includes("catch-up"), first.includes("mastery")]).toEqual(["welcome", false, true]);
  // 40 overdue cards bring in the catch-up, and without a final review the question about mastery
  // goes.
  const without = slidesOf({ ...answers, hasFinalReview: false }, { ...firstExam, overdueCards: 40, documentCount: 2 });
  expect(without.slice(0, 3)).toEqual(["welcome", "content", "exam-date"]);
  expect([without.includes("catch-up"), without.includes("mastery")]).toEqual([true, false]);
  const ofSome = slidesOf({ ...answers, content: "multiple" }, { ...firstExam, documentCount: 2 });
  expect(ofSome.slice(1, 4)).toEqual(["content", "content-select", "deck-name"]);
  // Compares the two lists, so it fails if one more question disappears, and also if one of these
  // three stays.
  const forTomorrow = slidesOf(answers, { ...firstExam, daysLeft: 1 });
  expect(first.filter((slide) => !forTomorrow.includes(slide))).toEqual(["still-learning", "daily-goal", "study-days"]);
  // On the day of the exam itself the whole list is compared: there is nothing left to plan, only
  // the date and the confirmation.
  expect(slidesOf(answers, { ...firstExam, daysLeft: 0 })).toEqual(["welcome", "exam-date", "confirm"]);
});

test("who is still learning says how much is to come, and by when", () => {
  const learning = { ...answers.learning, isStillLearning: true };
  // Keeps the slides about new content and drops the rest, so these expectations don't break when
  // an unrelated slide is added.
  const asked = (state: object) =>
    slidesOf({ ...answers, learning }, { ...firstExam, ...state }).filter((slide) =>
      /learning|amount|cards/.test(slide),
    );
  expect(asked({ newCards: 3, canUpload: true })).toEqual([
    "still-learning",
    "learning-schedule-type",
    "new-content-amount",
    "existing-cards",
    "learning-finish-date",
    "learning-content-upload",
    "learning-schedule-preview",
  ]);
  // One day before the exam even somebody who is still learning isn't asked about new content.
  expect(asked({ daysLeft: 1 })).toEqual([]);
});

test("from the summary of an exam a question leads back to it, but those about new content belong together", () => {
  const learning = { ...answers.learning, isStillLearning: true };
  const slides = slidesOf({ ...answers, learning }, { ...firstExam, isExisting: true });
  // A question that stands alone goes straight back to the summary. One in the middle of those
  // about new content goes on to the next of them, and only the last, the preview, returns.
  expect(slideAfter("exam-date", slides, true)).toBe("confirm");
  expect(slideAfter("new-content-amount", slides, true)).toBe("learning-finish-date");
  expect(slideAfter("learning-schedule-preview", slides, true)).toBe("confirm");
});

test("an exam keeps its goal until something changes that a plan follows from, and can always stay with it", () => {
  const goal = { min: 7, max: 12 };
  const before = { ...answers, goal };
  // toBe asks for the very same object, so a goal with equal numbers that was computed again would
  // fail. A new name and another goal key leave the plan as it was, while other study days don't.
  expect(keptGoalOf({ ...before, name: "Final", goalKey: "smoothed" }, before)).toBe(goal);
  expect(keptGoalOf({ ...before, studyDays: ["monday"] }, before)).toBeUndefined();
  const proposed = [{ key: "smoothed", title: "", goal: { min: 5, max: 10 }, maxCards: 10, isRecommended: true }];
  // The goal is matched by its numbers, as this is another object than the one in the option. It
  // then needs no option of its own.
  expect(withPresentGoal(proposed, { min: 5, max: 10 })).toEqual({ options: proposed, chosen: proposed[0] });
  // No option has 7 to 12, so one is made for it and put in front of those proposed.
  const { chosen, options } = withPresentGoal(proposed, goal);
  expect([chosen.goal, options]).toEqual([goal, [chosen, ...proposed]]);
});

test("a file that is unticked and ticked again changes nothing, whatever else is left out", () => {
  const file = { sourceId: "file", isLeftOut: true };
  const section = { ...file, sectionId: "a" };
  // The file is left out, then its section, then the file is taken back. Only the wish for the
  // section remains, so taking back a file doesn't touch its sections. Undoing that one too leaves
  // an empty list and not a wish that says false.
  const wishes = [file, section, { ...file, isLeftOut: false }].reduce(withWish, []);
  expect([wishes, withWish(wishes, { ...section, isLeftOut: false })]).toEqual([[section], []]);
});

// In a class schedule the 40 cards are meant per week and stay 40. Who studies alone gives the
// total, and from 1 to 28 December that is spread over four weeks: 40 / 4 = 10.
test("new content counts by the week, also for who names all of it", () => {
  const end = new Date(2029, 11, 28);
  const perWeek = (scheduleType: "class_schedule" | "self_studying_exam") =>
    learningConfigOf(
      { ...answers, learning: { ...answers.learning, isStillLearning: true, newCards: 40, scheduleType } },
      end,
      today,
    );
  expect(perWeek("class_schedule").newAmountAddedDaily).toEqual({ week: 40 });
  const selfStudy = perWeek("self_studying_exam");
  expect(selfStudy.newAmountAddedDaily).toEqual({ week: 10 });
  // Read back from the stored 10 a week, the answer is the total of 40 again. Otherwise the number
  // would shrink each time the exam is opened and saved.
  expect(answersOf({ ...configOf(answers, undefined)!, ...selfStudy }, today).learning.newCards).toBe(40);
});

test("without the last review cards can't be asked until they are known, whatever that switch says", () => {
  // Both switches have to be off, although the answers only say that there is no final review.
  expect(configOf({ ...answers, hasFinalReview: false }, undefined)).toMatchObject({
    enableRetrievabilityPeriod: false,
    enableMasteryGuarantee: false,
  });
  // Without a date there is no configuration at all, so callers have to expect undefined.
  expect(configOf({ ...answers, examDate: undefined }, undefined)).toBeUndefined();
});

test("an exam that is set up anew keeps what nobody asks for, and loses a catch-up that was not chosen again", () => {
  const catchUpPeriod = { dailyGoalMin: 5, dailyGoalMax: 90, untilDateString: "Tue Jan 01 2030" };
  const existing = { ...configOf(answers, undefined)!, eventColorHue: 12, catchUpPeriod };
  // The existing exam goes in twice: as the source of the answers, and as the base for what they
  // don't cover, such as the colour.
  const config = configOf({ ...answersOf(existing, today), goal: { min: 7, max: 12 } }, existing);
  expect(config).toMatchObject({ eventColorHue: 12, dailyGoalRangeMin: 7, dailyGoalRangeMax: 12 });
  // The catch-up is in that base too, so it has to be removed on purpose and not just left unset.
  expect(config!.catchUpPeriod).toBeUndefined();
});

test("of an exam that exists, what the user had chosen stands as chosen", () => {
  const lecture = (id: string, ...materialIds: string[]) => ({ id, title: id, cards: 1, materialIds });
  const lectures = [lecture("first", "slides"), lecture("second", "book")];
  // A chosen lecture brings its materials along, so "first" adds "slides".
  const sourceIds = sourceIdsOf(["book", "first"], lectures);
  expect(sourceIds).toEqual(["book", "first", "slides"]);
  // On the way back "slides" is taken as part of "first" and not as a choice. "book" stays one,
  // although it is material of "second", because that lecture isn't among the sources.
  expect(chosenIdsOf(sourceIds, lectures)).toEqual(["book", "first"]);
});

// The folder's name is the text "Care for " followed by a reference to the private note. The
// reference has to vanish from the exam's name, and the space before it must not be doubled.
test("an exam is named after its folder, without the name of a private note in that", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("folder\nZebra", {
    folder: { [ZibFieldKeys.KEY]: ["Care for ", { i: RichTextElementKind.ZIB, _id: "Zebra" }] },
    Zebra: { [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  expect(defaultExamName(zib("folder"), false)).toBe("Care for Final Exam");
});
