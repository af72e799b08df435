/*
 * Checks the arithmetic of the daily goal on figures small enough to work out by hand: the whole
 * day, a single deck, the parts of the goal, and the summary in minutes. Small builders such as
 * `day`, `parts` and `of` fill in the usual inputs, so that a case states only what sets it apart.
 */
import { expect, test } from "vitest";
import type { DailyGoalRecord } from "#client/cards/goals/daily_goal_record.ts";
import {
  buildGoalSegments,
  computeGlobalGoalDisplay,
  computeStretchTargets,
  computeSubQueueGoalDisplay,
  computeTodaysGoal,
  type GlobalGoalInputs,
  type GoalDisplayInfo,
  getQueueCountBadge,
  getRemainingTowardCurrentGoal,
} from "./goal_display.ts";

// From 30 comes 75 and then 187.5, rounded to 188, which ends the row because it exceeds the 80
// studied. From 1 come 2.5 and 7.5, rounded to 3 and 8. With 29 studied the first target of 30 is
// not reached, and a target of 0 has nothing to multiply.
test.each([
  [30, 80, [75, 188]],
  [1, 5, [3, 8]],
  [30, 29, []],
  [0, 10, []],
])("targets after %i with %i studied", (first, studied, targets) => {
  expect(computeStretchTargets(first, studied)).toEqual(targets);
});

const day = (dailyTarget: number | null, studiedToday: number, totalDue: number, more = {}): GlobalGoalInputs => ({
  dailyTarget,
  studiedToday,
  totalDue,
  ...more,
});

// In the credited case min(25, 20 + 3) = 23 counts, which leaves 7 of 30. With 80 studied and 20
// due, the next step of 188 is beyond the 100 cards there are, so the target becomes 100 itself.
test.each<[string, GlobalGoalInputs, Partial<GoalDisplayInfo>]>([
  ["no target", day(null, 12, 8), { firstGoalTarget: 20, studiedToday: 12, displayCount: 8, isFirstGoalDone: false }],
  ["nothing at all", day(0, 0, 0), { firstGoalTarget: 0, isFirstGoalDone: false, displayCount: 0 }],
  ["on the way", day(24, 15, 300), { goalTarget: 24, studiedToday: 15, displayCount: 9 }],
  ["less due than the goal wants", day(24, 15, 4), { goalTarget: 24, displayCount: 4 }],
  [
    "parts credited to exams",
    day(30, 20, 50, { goalProgress: 25, satisfiedExamCredit: 3 }),
    { studiedToday: 23, displayCount: 7 },
  ],
  ["reached, more within reach", day(30, 40, 100), { stretchTargets: [75], goalTarget: 75, displayCount: 35 }],
  ["reached, the rest is less", day(30, 80, 20), { stretchTargets: [75], goalTarget: 100, displayCount: 20 }],
  ["reached and nothing left", day(30, 35, 0), { stretchTargets: [], goalTarget: 35, displayCount: 0 }],
])("the day's goal: %s", (_, inputs, expected) => {
  expect(computeGlobalGoalDisplay(inputs)).toMatchObject(expected);
});

test("one deck counts toward its exam, or for itself", () => {
  const subQueueGoal = { goalKind: "exam", goalTarget: 9.5, scopeKey: "x", examName: "Anatomy" } as const;
  const inputs = { numberOfCards: 20, studiedInScope: 4, studiedInSession: 3 };
  // 9.5 is rounded up to 10, and 4 studied cards leave 6.
  const exam = computeSubQueueGoalDisplay({ ...inputs, subQueueGoal });
  expect(exam).toMatchObject({ goalTarget: 10, displayCount: 6, isFirstGoalDone: false });
  const done = computeSubQueueGoalDisplay({ ...inputs, subQueueGoal, studiedInScope: 12 });
  // Past its target the deck shows 0, but what remains switches to all 20 cards still due.
  expect([done.displayCount, getRemainingTowardCurrentGoal(done)]).toEqual([0, 20]);
  expect([exam, done].map((info) => getQueueCountBadge(20, info))).toEqual([
    { count: 6, kind: "for_today" },
    { count: 20, kind: "due" },
  ]);
  // Without a goal the 3 cards of the session count, not the 4 of the scope: 3 + 20 = 23.
  const plain = computeSubQueueGoalDisplay({ ...inputs, subQueueGoal: null });
  expect(plain).toMatchObject({ goalKind: "due", goalTarget: 23, studiedToday: 3, displayCount: 20 });
});

test("the parts of the goal: exams by their dates, and the rest as one where the goal does not tell them apart", () => {
  const exams: Record<string, { name: string; date: Date }> = {
    late: { name: "Law", date: new Date(9) },
    soon: { name: "Anatomy", date: new Date(3) },
  };
  const parts = (examGoalsByExamId: Record<string, number>, includeAllCardsInDailyGoal: boolean) => {
    const record = {
      examGoalsByExamId,
      activeGoal: 4.2,
      nonActiveGoal: 5,
      calculationDetails: { includeAllCardsInDailyGoal },
    };
    const segments = buildGoalSegments(
      record as DailyGoalRecord,
      { soon: 2, active: 1, other: 3 },
      (id) => exams[id] ?? {},
    );
    return segments.map(({ label, studied, target }) => `${label} ${studied}/${target}`).join(", ");
  };
  // `none` has a goal of 0 and drops out, while `gone` has no date and no name, so it goes last as
  // "Exam". The other cards are rounded before they are added: 5 + 5 = 10, with 1 + 3 studied.
  expect(parts({ gone: 1, late: 6, none: 0, soon: 7 }, true)).toBe(
    "Anatomy 2/7, Law 0/6, Exam 0/1, Non-Exam Cards 4/10",
  );
  expect(parts({}, true)).toBe("All Cards 4/10");
  expect(parts({}, false)).toBe("Currently Studying 1/5, Daily Goal 3/5");
});

test("today's goal in figures: credit without cards goes no further than exams that were done early", () => {
  // A minute for each card that is left.
  const inputs = { mode: "empty_each_week", dueCards: 40, cardsByScope: {}, secondsPerCard: 60, segments: [] };
  const of = (goal: object, more = {}) => {
    const figures = computeTodaysGoal({ ...inputs, goal: { dailyTarget: 20, studiedToday: 5, ...goal }, ...more });
    return [figures.practiceMinutes, figures.isDoneForToday];
  };
  expect(of({})).toEqual([15, false]);
  // The progress of 12 is held to 5 + 4 = 9, so 11 of the 20 remain, a minute each.
  expect(of({ goalProgress: 12, satisfiedExamCredit: 4 })).toEqual([11, false]);
  expect(of({ studiedToday: 30 })).toEqual([0, true]);
  // Without a target only this mode counts as done, because nothing is due.
  expect(of({ dailyTarget: null }, { dueCards: 0, mode: "empty_all_due_each_day" })).toEqual([0, true]);
  expect(of({}, { dueCards: 3 })).toEqual([3, false]);
});

test("the parts of today's goal share out the cards that are left to it", () => {
  const part = (scopeKey: string, studied: number, target: number) => ({ scopeKey, label: scopeKey, studied, target });
  const segments = [part("exam", 0, 3), part("active", 4, 9)];
  const partsWith = (exam: number, active: number) => {
    const inputs = {
      goal: { dailyTarget: 12, studiedToday: 4 },
      mode: "empty_each_week",
      secondsPerCard: 60,
      segments,
    };
    const parts = computeTodaysGoal({ ...inputs, dueCards: exam + active, cardsByScope: { exam, active } }).segments;
    return parts.map(({ scopeKey, studied, target }) => `${scopeKey} ${target - studied}`);
  };
  // The goal leaves 12 - 4 = 8 cards. In the second case the exam has only 2 of the 3 it lacks,
  // and the last part takes the other 6, one more than it lacks itself. With no cards the exam's
  // target falls to 0 and the part vanishes, while "active" stays for its 4 studied cards.
  expect([partsWith(2, 0), partsWith(2, 30), partsWith(9, 9), partsWith(0, 0)]).toEqual([
    ["exam 2", "active 0"],
    ["exam 2", "active 6"],
    ["exam 3", "active 5"],
    ["active 0"],
  ]);
});
