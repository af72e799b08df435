/*
 * Checks which rows the two ladders give, in what order, and with which targets, notes and done
 * states. The goal helper and the shared figures supply defaults, so each case names just what it
 * changes. Labels and notes are compared with their English wording.
 */
import { expect, test } from "vitest";
import type { GoalDisplayInfo } from "../../goal/goal_display.ts";
import { globalLadder, localLadder } from "./ladder_rows.ts";

/**
 * The defaults agree with each other: 5 studied and 15 due make up the target of 20.
 */
const goal = (changes: Partial<GoalDisplayInfo>): GoalDisplayInfo => ({
  goalKind: "global",
  displayCount: 15,
  firstGoalTarget: 20,
  goalTarget: 20,
  isFirstGoalDone: false,
  stretchTargets: [],
  studiedToday: 5,
  totalDue: 15,
  ...changes,
});
const figures = { streakGoal: 10, isStreakCredited: false, streakDays: 0, answered: 5 };

test("the goals beyond the day's own are numbered, and one that is just reached is done", () => {
  const rows = globalLadder({
    ...figures,
    answered: 50,
    goal: goal({ isFirstGoalDone: true, stretchTargets: [50, 125] }),
  });
  // The streak is not done despite 50 answers, because its state follows isStreakCredited and not
  // the count. The stretch goals do compare answers: 50 reaches 50 but not 125.
  expect(rows.map(({ id, done }) => [id, done])).toEqual([
    ["streak", false],
    ["goal", true],
    ["stretch-0", true],
    ["stretch-1", false],
  ]);
  expect(rows.at(-1)!.label).toBe("2x Stretch Goal");
});

test("a goal that exams have filled up says so, and only once it is done", () => {
  const examCredit = { cards: 8, isShort: true, wasRaised: false };
  const noteFor = (isFirstGoalDone: boolean) =>
    globalLadder({ ...figures, examCredit, goal: goal({ isFirstGoalDone, studiedToday: 20 }) })[1]!.note;
  // 20 studied less 8 credited are 12. The last letter kept, S, tells this note from the one for a
  // raised goal, which goes on with "More".
  expect([noteFor(true)?.slice(0, 28), noteFor(false)]).toEqual(["You've completed 12 cards. S", undefined]);
});

test("without a goal for the streak there is no row for it, and a streak of no days has no days", () => {
  expect(globalLadder({ ...figures, goal: goal({}) })[0]!.labelSuffix).toBeUndefined();
  expect(globalLadder({ ...figures, streakGoal: 0, goal: goal({}) }).map(({ id }) => id)).toEqual(["goal"]);
});

test.each([
  [{ goalKind: "due" }, 0, 30, ["due-here", "total-cards"]],
  [{ goalKind: "exam" }, 0, 30, ["scope-goal", "due-here", "total-cards"]],
  [{ goalKind: "exam", firstGoalTarget: 0 }, 0, 30, ["due-here", "total-cards"]],
  // All cards of the deck are still to be learnt.
  [{ goalKind: "due" }, 30, 30, ["cards-to-learn-here", "total-cards"]],
  [{ goalKind: "due" }, 0, undefined, ["due-here"]],
] as const)("of a deck with %j and %s to learn", (changes, needToLearn, totalCards, ids) => {
  // With 30 cards and all 30 to learn, the rest is 0 and the due row goes. An unknown total keeps
  // that row and drops the total instead.
  const rows = localLadder({ goal: goal(changes), needToLearn, totalCards, studiedHere: 3 });
  expect(rows.map(({ id }) => id)).toEqual(ids);
});

test("no goal asks for more cards than are left, as the number above the queue", () => {
  const few = { displayCount: 2, totalDue: 2, studiedToday: 1 };
  const targets = [
    ...globalLadder({ ...figures, answered: 1, goal: goal(few) }),
    ...localLadder({ goal: goal({ ...few, goalKind: "exam" }), needToLearn: 0, studiedHere: 1 }),
  ].map(({ id, target }) => `${id} ${target}`);
  // One answered and two due make 3, which caps the streak's 10 and the goal's 20.
  expect(targets).toEqual(["streak 3", "goal 3", "scope-goal 3", "due-here 3"]);
});
