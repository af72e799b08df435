/*
 * Checks how the children of a course are sorted into lectures, deadlines, exams and other files.
 * Each test registers the powerups, opens an outline and writes real zibs into it, then reads them
 * back through `loadCourseItems`. Days are counted from the current date, so the results hold
 * whenever the tests run.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { isOnExam, loadCourseItems } from "./course_items.ts";
import { createLecture } from "./course_writes.ts";

test("a lecture that is held every week comes up again after its first day", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const inDays = (days: number) => toDayText(addDays(new Date(), days));
  // Six days ago plus one week is tomorrow: -6 + 7 = 1. The deadline moves there, while the
  // lecture keeps its first day.
  const lecture = await createLecture(course, "Cells", inDays(-6));
  const { Calendar } = BuiltInPowerupCode;
  await lecture.setPowerupPropertyAsEnum(Calendar, PowerupSlotCodes.Calendar.Recurrence, "Weekly");
  const { deadlines, lectures } = await loadCourseItems(course);
  expect(deadlines).toMatchObject([{ kind: "lecture", day: inDays(1) }]);
  expect(lectures).toMatchObject([{ day: inDays(-6) }]);
});

test("what was chosen for an exam is on it, and the exam itself is never a file of the course", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const today = toDayText(new Date());
  const [chosen, other] = [await createLecture(course, "Cells", today), await createLecture(course, "Genes", today)];
  const exam = await createChildZib(course, { key: ["Midterm"] });
  // Only one of two lectures on the same day is chosen, so the day alone cannot explain the
  // result.
  await exam.setSources([chosen]);
  const { Deck } = BuiltInPowerupCode;
  await exam.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerCollection, "true");
  const { lectures } = await loadCourseItems(course);
  const lecturesOn = (zib: ZibObject) => {
    const deadline = { id: zib._id, day: today, kind: "exam", title: "", zib } as const;
    return lectures.filter((lecture) => isOnExam(lecture, deadline)).map((lecture) => lecture.zib._id);
  };
  // The course stands in for an exam without chosen documents. Then the day decides, and a lecture
  // on the day of the exam itself still counts, so both are on it.
  expect([lecturesOn(exam), lecturesOn(course)]).toEqual([[chosen._id], [chosen._id, other._id]]);

  await exam.setIsDocument(true);
  // The exam is over.
  await exam.setPowerupProperty(Deck, PowerupSlotCodes.Deck.ExamSchedulerCollection, undefined);
  await exam.setDeckStatus(DeckStatus.Active, true);
  // The first value shows that the exam no longer passes as a collection. What keeps it out of the
  // files now is that it is a deck with sources and no children.
  expect([exam.isExamCollectionOfDocuments(), (await loadCourseItems(course)).otherFiles]).toEqual([false, []]);
  // A document can have one of its own, and stays in the list.
  const chapter = await createChildZib(course, { key: ["Chapter 1"] });
  await chapter.setIsDocument(true);
  // This makes the chapter a deck too, but one without sources, so it still counts as something to
  // read.
  await chapter.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, "2030-01-02");
  expect((await loadCourseItems(course)).otherFiles).toEqual([chapter]);
});
