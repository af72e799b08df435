import { expect, test } from "vitest";
import { calendarEventInfoOf, setCalendarEventDay } from "#client/model/daily/calendar_events.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { taskOfZib } from "#client/model/todos/tasks.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { loadCourseItems } from "../record/course_items.ts";
import type { ScheduleItem } from "./class_todos.ts";
import { storeCourseSchedule } from "./store_schedule.ts";

test("a new version of a schedule changes what it says anew, and keeps what somebody has written since", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const inDays = (days: number) => toDayText(addDays(new Date(), days));
  const read = (days: number) => {
    const item = { dueDate: inDays(days), dueTime: "14:00", endTime: "15:00", evidence: "" };
    const todos: ScheduleItem[] = [
      { ...item, kind: "lecture", title: "Lecture 2" },
      { ...item, kind: "task", title: "Essay" },
    ];
    const counts = { lectureCount: 1, suggestionCount: 1, pastItemCount: 0 };
    const summary = { sourceZibId: `version ${days}`, ...counts, undatedLectureCount: 0, undatedSuggestionCount: 0 };
    const analysis = { summary, todos, weeklyClasses: [], weekTopics: [], plan: {}, truncated: false };
    return storeCourseSchedule(course, analysis, []);
  };
  await read(5);
  const [lecture] = (await loadCourseItems(course)).lectures;
  const essay = (await course.childrenZibAsync()).find((zib) => zib.getKeyAsString() === "Essay")!;
  await lecture!.zib.update({ key: ["Lecture 2: membranes"] });
  await setCalendarEventDay(lecture!.zib, inDays(5), { startTime: "15:30", endTime: "16:30" });
  await essay.update({ key: ["Essay on cells"] });
  await read(6);
  expect(lecture!.zib.getKeyAsString()).toBe("Lecture 2: membranes");
  expect(calendarEventInfoOf(lecture!.zib)).toMatchObject({ startDate: inDays(6), startTime: "15:30" });
  expect([essay.getKeyAsString(), toDayText(taskOfZib(essay).dueDate!.date)]).toEqual(["Essay on cells", inDays(6)]);
  expect((await loadCourseItems(course)).lectures).toHaveLength(1);
});
