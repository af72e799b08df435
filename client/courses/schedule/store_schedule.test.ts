/*
 * Tests what repeated imports do to a course in which somebody has worked meanwhile. Each test
 * stores a schedule, changes or removes what was made of it, stores again and compares the notes.
 * They go through `storeCourseSchedule` with a ready analysis, so no AI reply is involved.
 */
import { afterEach, expect, test, vi } from "vitest";
import { calendarEventInfoOf, setCalendarEventDay } from "#client/model/daily/calendar_events.ts";
import { takesNoNotes } from "#client/model/documents/sources.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { taskOfZib } from "#client/model/todos/tasks.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { loadCourseItems } from "../record/course_items.ts";
import type { ScheduleItem } from "./class_todos.ts";
import { storeCourseSchedule } from "./store_schedule.ts";

// Without the real planning, an exam gets its date only from what `storeCourseSchedule` writes
// itself, not from the settling in the background.
vi.mock("#client/cards/exams/exam_dates.ts", () => ({ followExam() {}, setExamDateForDeck() {} }));
afterEach(() => vi.restoreAllMocks());

const inDays = (days: number) => toDayText(addDays(new Date(), days));
function store(course: ZibObject, version: string, todos: ScheduleItem[]) {
  // Counts above zero make the import pass for one that has found something, so its source is
  // recorded as that of the course.
  const counts = { lectureCount: 1, suggestionCount: 1, pastItemCount: 0 };
  const summary = { sourceZibId: version, ...counts, undatedLectureCount: 0, undatedSuggestionCount: 0 };
  const analysis = { summary, todos, weeklyClasses: [], weekTopics: [], plan: {}, truncated: false };
  return storeCourseSchedule(course, analysis, []);
}

test("a new version of a schedule changes what it says anew, and keeps what somebody has written since", async () => {
  registerBuiltInPowerups([]);
  const find = await openOutline("course\n  version 5");
  const course = find("course");
  // Both the day and the source change with `days`: the second reading comes from "version 6" and
  // must still find the notes made from "version 5".
  const read = (days: number) => {
    const item = { dueDate: inDays(days), dueTime: "14:00", endTime: "15:00", evidence: "" };
    return store(course, `version ${days}`, [
      { ...item, kind: "lecture", title: "Lecture 2" },
      { ...item, kind: "task", title: "Essay" },
    ]);
  };
  await read(5);
  const [lecture] = (await loadCourseItems(course)).lectures;
  const essay = (await course.childrenZibAsync()).find((zib) => zib.getKeyAsString() === "Essay")!;
  await lecture!.zib.update({ key: ["Lecture 2: membranes"] });
  // The schedule says 14:00 in both readings. As its time does not change, the 15:30 set here has
  // to outlast the move to the new day.
  await setCalendarEventDay(lecture!.zib, inDays(5), { startTime: "15:30", endTime: "16:30" });
  await essay.update({ key: ["Essay on cells"] });
  await read(6);
  expect(lecture!.zib.getKeyAsString()).toBe("Lecture 2: membranes");
  expect(calendarEventInfoOf(lecture!.zib)).toMatchObject({ startDate: inDays(6), startTime: "15:30" });
  expect([essay.getKeyAsString(), toDayText(taskOfZib(essay).dueDate!.date)]).toEqual(["Essay on cells", inDays(6)]);
  // Still one lecture: the renamed note was moved, and no second one was created beside it.
  expect((await loadCourseItems(course)).lectures).toHaveLength(1);
  // None of them is taken for the notes on the schedule.
  const named = await find("version 5").documentsThisIsASourceOfAsync();
  expect(named.filter((zib) => !takesNoNotes(zib))).toEqual([]);
});

test("a schedule brings its lectures again once all of them were deleted, and no single one that somebody has taken out", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const times = { dueTime: "14:00", endTime: "15:00", evidence: "" };
  const titles = ["Cells", "Genes"];
  const read = async () => {
    // The days are today and tomorrow, and the readings are identical. Whatever comes back is
    // therefore due to the deletions alone.
    await store(
      course,
      "schedule",
      titles.map((title, i) => ({ ...times, dueDate: inDays(i), kind: "lecture", title })),
    );
    return (await loadCourseItems(course)).lectures;
  };
  const [cells, genes] = await read();
  await cells!.zib.remove("test");
  // Genes still exists, so the record of both lectures is kept. Cells counts as added there and is
  // not made again.
  expect((await read()).map(({ title }) => title)).toEqual(["Genes"]);
  await genes!.zib.remove("test");
  // Now no lecture is left, the records of that kind are dropped, and both titles come in as new.
  expect((await read()).map(({ title }) => title)).toEqual(titles);
});

// The exam is first set for day 5. On day 6 that day is past, so the missing date is taken as the
// normal end of an exam and the new one is set. On day 2 it is still ahead, so the missing date is
// respected.
test.each([
  ["is put off after its day", 6, inDays(9)],
  ["was taken off by somebody before its day", 2, undefined],
])("an exam that %s has the date of a new schedule: in %s days that is %s", async (_, daysLater, newDay) => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const read = (days: number) => {
    const item = { dueDate: inDays(days), dueTime: null, endTime: null, evidence: "Midterm" };
    return store(course, "schedule", [{ ...item, kind: "exam", title: "Midterm" }]);
  };
  await read(5);
  const [exam] = await course.childrenZibAsync();
  // Only `Date.now` is moved. `new Date()` in `inDays` does not go by it, so `read(9)` still means
  // nine days from the real today.
  vi.spyOn(Date, "now").mockReturnValue(addDays(new Date(), daysLater).getTime());
  // As when it is over.
  await exam!.setPowerupProperty(BuiltInPowerupCode.Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, undefined);
  await read(9);
  const date = exam!.getExamDate();
  expect(date && toDayText(date)).toBe(newDay);
});
