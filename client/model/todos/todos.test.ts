/*
 * Tests to-dos from the recurrence rules up to lists, reminders and the roll-over, on small
 * outlines whose Zibs have their line as id. Time is held in two ways: setTimeout and clearTimeout
 * are faked, so a test runs through the delay before a roll-over with afterASecond, and Date.now
 * is fixed at noon of the real day. Tests of the roll-over therefore reckon their days from today
 * with inDays, while the others mostly name fixed dates.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { addDays, parseDayText, startOfDay, toDayText } from "./calendar_days.ts";
import { formatRecurrenceRule, nextOccurrence, parseRecurrenceRule, type Recurrence } from "./recurrence.ts";
import { makeZibATask, setTaskDueDate, setTaskPriority, setTaskRecurrence, taskOfZib } from "./tasks.ts";
import { momentsToRemind, taskReminders } from "./todo_reminders.ts";
import { filterTodosForView, todoEntryOf } from "./todo_views.ts";

/**
 * Only for texts that are days: the ! would hide an undefined from the compiler, not from the
 * test.
 */
const day = (text: string) => parseDayText(text)!;
/**
 * new Date() does not go through the mocked Date.now, so this counts from the real day, also while
 * a test sets another hour.
 */
const inDays = (days: number) => addDays(startOfDay(new Date()), days);

beforeEach(() => {
  registerBuiltInPowerups([]);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // setHours returns milliseconds, just what Date.now has to give. At noon the learning day and
  // the day of the calendar are the same.
  vi.spyOn(Date, "now").mockReturnValue(inDays(0).setHours(12));
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  // This also puts back Date.now, which is a spy and no part of the fake timers.
  vi.restoreAllMocks();
  vi.useRealTimers();
});

// 2026-03-10 is a Tuesday.
test.each<[Recurrence, string, string, string, string | undefined]>([
  ["Daily", "", "2026-03-10", "2026-03-10", "2026-03-11"],
  ["Weekly", "", "2026-03-03", "2026-03-10", "2026-03-17"],
  ["Weekday", "", "2026-03-10", "2026-03-13", "2026-03-16"],
  ["Monthly", "", "2026-01-31", "2026-01-31", "2026-02-28"],
  ["Monthly", "FREQ=MONTHLY;BYMONTHDAY=31", "2026-02-28", "2026-02-28", "2026-03-31"],
  ["Monthly", "FREQ=MONTHLY;BYMONTHDAY=31", "2026-03-15", "2026-03-15", "2026-04-15"],
  ["Custom", "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,FR", "2026-03-02", "2026-03-06", "2026-03-16"],
  ["Custom", "FREQ=DAILY;INTERVAL=3", "2026-03-01", "2026-03-10", "2026-03-13"],
  ["Custom", "FREQ=YEARLY", "2024-02-29", "2024-02-29", "2025-02-28"],
  ["Custom", "FREQ=DAILY;UNTIL=20260311", "2026-03-10", "2026-03-11", undefined],
])("%s (%s) from %s on: after %s comes %s", (recurrence, text, base, after, next) => {
  // BYMONTHDAY keeps the day that a short month has cut off. From 28 February it leads back to 31
  // March, but a base of 15 March is not cut short and goes on to 15 April.
  const rule = parseRecurrenceRule(recurrence, text)!;
  // The base sets the rhythm, the second day only says after what to look. Every other week from
  // Monday 2 March, Friday the 6th is followed by Monday the 16th, as the week between is left
  // out.
  const found = nextOccurrence(rule, day(base), day(after));
  expect(found && toDayText(found)).toBe(next);
  // The roll-over stores a changed rule as text, so formatting and parsing must give the same rule
  // back.
  expect(parseRecurrenceRule(recurrence, formatRecurrenceRule(rule))).toEqual(rule);
});

test.each([
  ["None", "FREQ=DAILY"],
  ["Custom", "FREQ=toString"],
  ["Custom", ""],
] as const)("%s (%s) does not repeat", (recurrence, text) => {
  // "toString" is a name that plain objects inherit: a frequency looked up by its bare name would
  // find something there.
  expect(parseRecurrenceRule(recurrence, text)).toBeUndefined();
});

test("a to-do that takes in another one reminds as that did, of the dates that both have now", async () => {
  const zib = await openOutline("a\nb");
  const stored = new Map<string, readonly number[]>([
    ["b:DUE", [10]],
    ["b:START", [60]],
  ]);
  vi.spyOn(taskReminders, "getNested").mockImplementation((key) => stored.get(key));
  vi.spyOn(taskReminders, "setNested").mockImplementation(async (key, value) => {
    stored.set(key, value as readonly number[]);
  });
  await makeZibATask(zib("a"), { startDate: { date: day("2026-03-01") } });
  await makeZibATask(zib("b"), { startDate: { date: day("2026-03-02") }, dueDate: { date: day("2026-03-10") } });
  // a has no due date and gets that of b, so the 10 minutes come along. Its own start stays 1
  // March, which is not the 2 March of b, so the 60 minutes do not.
  await zib("a").merge(zib("b"));
  expect([stored.get("a:DUE"), stored.get("a:START")]).toEqual([[10], undefined]);
});

test("one command takes a selection from no to-do to open, done and back, together", async () => {
  const zib = await openOutline("a\nb");
  const seen: unknown[] = [];
  // b begins done and a as no to-do. The step is reckoned from a alone, so the first round opens b
  // instead of taking its check box away.
  await zib("b").setTodoStatus("Finished");
  for (let i = 0; i < 3; i++) {
    await zib("a").cycleTodoStatus([zib("b")]);
    seen.push([zib("a").getTodoStatus(), zib("b").getTodoStatus()]);
  }
  expect(seen).toEqual([
    ["Unfinished", "Unfinished"],
    ["Finished", "Finished"],
    [undefined, undefined],
  ]);
});

/**
 * Due yesterday and begun two days before that. Finished at noon, it is overdue, so the next day
 * is looked for after today: tomorrow. That is a shift of 2, which takes the start from -3 to -1
 * and the due date from -1 to 1. Without a count it repeats without end.
 */
async function recurringTodo(count?: number): Promise<ZibObject> {
  const zib = (await openOutline("a"))("a");
  await makeZibATask(zib, { startDate: { date: inDays(-3) }, dueDate: { date: inDays(-1) } });
  await setTaskRecurrence(zib, "Daily", { unit: "DAILY", interval: 1, count });
  return zib;
}

const stateOf = (zib: ZibObject) => {
  const { startDate, dueDate, recurrenceRule } = taskOfZib(zib);
  return [zib.getTodoStatus(), startDate?.date, dueDate?.date, recurrenceRule?.count];
};
/**
 * A little more than ROLL_OVER_MS. The async form lets promises go on between the timers.
 */
const afterASecond = () => vi.advanceTimersByTimeAsync(1100);

test("a finished to-do that repeats opens again on its next days, however often it was clicked", async () => {
  const zib = await recurringTodo(3);
  // The second finish cancels the timer of the first, so the count falls from 3 to 2, not to 1.
  for (const status of ["Finished", "Unfinished", "Finished"] as const) await zib.setTodoStatus(status);
  await afterASecond();
  // The timer only starts the import of roll_over.ts and the writes behind it, which may still be
  // under way when the faked second is over.
  await vi.waitFor(() => expect(stateOf(zib)).toEqual(["Unfinished", inDays(-1), inDays(1), 2]));
  await afterASecond();
  expect(stateOf(zib)).toEqual(["Unfinished", inDays(-1), inDays(1), 2]);
});

test("it opens again also when the window closes within the second in which a check mark can be taken back", async () => {
  const zib = await recurringTodo();
  await zib.setTodoStatus("Finished");
  // Runs the same function as the timer would, with no time passing.
  await unwrittenWork.write();
  expect(stateOf(zib).slice(0, 3)).toEqual(["Unfinished", inDays(-1), inDays(1)]);
  // Once it has run, the roll-over takes itself off the list and clears its timer, so it cannot
  // happen twice.
  expect(unwrittenWork.has()).toBe(false);
});

test("one that is finished after midnight does not leave out the day that follows", async () => {
  // At one o'clock the learning day is still yesterday. The to-do is then not overdue, and the day
  // after its due date is today: a shift of 1 instead of 2.
  vi.spyOn(Date, "now").mockReturnValue(inDays(0).setHours(1));
  const zib = await recurringTodo();
  await zib.setTodoStatus("Finished");
  await afterASecond();
  await vi.waitFor(() => expect(taskOfZib(zib).dueDate?.date).toEqual(inDays(0)));
});

test.each([
  ["the last time", 1, ["Finished"]],
  ["a check mark that is taken back", 3, ["Finished", "Unfinished"]],
] as const)("%s moves nothing", async (_, count, statuses) => {
  // With a count of 1 the roll-over returns before it writes. After the untick its timer still
  // fires, but finds the to-do no longer finished.
  const zib = await recurringTodo(count);
  for (const status of statuses) await zib.setTodoStatus(status);
  await afterASecond();
  expect(stateOf(zib)).toEqual([statuses.at(-1), inDays(-3), inDays(-1), count]);
});

test("the lists of open to-dos never hold a finished one, the list by state ends with them", async () => {
  const zib = await openOutline("a\nb\nc");
  const dueDate = { date: day("2026-03-10") };
  // c has no dates, so it is missing from "today" and "scheduled" but stands among the open ones.
  for (const id of ["a", "b", "c"]) await makeZibATask(zib(id), id === "c" ? {} : { dueDate });
  await zib("a").setTodoStatus("Finished");
  const list = (view: "today" | "scheduled" | "status" | "completed" | "open") =>
    filterTodosForView(
      ["a", "b", "c"].map((id) => todoEntryOf(zib(id))),
      view,
      day("2026-03-10"),
    )
      .map((entry) => entry.zib._id)
      .join("");
  expect([list("today"), list("scheduled"), list("status"), list("completed"), list("open")]).toEqual([
    "b",
    "b",
    "bca",
    "a",
    "bc",
  ]);
});

test("after midnight, what is due at an hour of the night is on today's list, and the next day is not", async () => {
  const zib = await openOutline("evening\ninfusion\nyesterday\ntomorrow");
  // An entry without a second item gets undefined as its time and is due on the day as a whole.
  const due = { evening: ["09", "22:00"], infusion: ["10", "02:00"], yesterday: ["09"], tomorrow: ["10"] };
  for (const [id, [date, time]] of Object.entries(due))
    await makeZibATask(zib(id), { dueDate: { date: day(`2026-03-${date}`), time } });
  const entries = Object.keys(due).map((id) => todoEntryOf(zib(id)));
  // The learning day is the 9th, the calendar already shows the 10th. Only a to-do with a time is
  // compared with both, so "infusion" at 02:00 is listed and "tomorrow" is not.
  const listed = filterTodosForView(entries, "today", day("2026-03-09"), day("2026-03-10"));
  expect(idsOf(listed.map((entry) => entry.zib))).toEqual(["evening", "infusion", "yesterday"]);
});

test("a to-do reminds before its dates, in the morning where it has no time, and no more once it is done", async () => {
  const zib = (await openOutline("a"))("a");
  await makeZibATask(zib, {
    startDate: { date: day("2026-03-09") },
    dueDate: { date: day("2026-03-10"), time: "14:30" },
  });
  // 1440 minutes are one day: the start on 9 March, taken as 09:00, reminds on 8 March at 09:00.
  const minutesBefore = { START: [1440], DUE: [0, 10] };
  const found = () => momentsToRemind(zib, (_, kind) => minutesBefore[kind]);
  // Cuts off the weekday in front and the seconds and zone behind, which leaves local time to the
  // minute.
  const moments = () => found().map((moment) => new Date(moment).toString().slice(4, 21));
  expect(moments()).toEqual(["Mar 08 2026 09:00", "Mar 10 2026 14:30", "Mar 10 2026 14:20"]);
  await zib.setTodoStatus("Finished");
  expect(moments()).toEqual([]);
});

test("a to-do that Enter has begun stays one without its date and its priority", async () => {
  const zib = (await openOutline("a"))("a");
  // Gives the powerup without a status, the case for which keepTodo writes one before the date is
  // set and cleared.
  await zib.addPowerupByCode(BuiltInPowerupCode.Todo);
  await setTaskDueDate(zib, { date: inDays(1) });
  await setTaskDueDate(zib, undefined);
  expect(zib.getTodoStatus()).toBe("Unfinished");
  await setTaskPriority(zib, 1);
  await setTaskPriority(zib, undefined);
  expect(zib.getTodoStatus()).toBe("Unfinished");
});
