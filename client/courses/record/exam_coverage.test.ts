/*
 * Checks when syncing a course rewrites the documents of an exam and when it leaves them alone.
 * The call that changes the documents is a mock, so the test sets the exam's sources by hand. The
 * steps build on each other, since the call count and the stored coverage carry over from one sync
 * to the next.
 */
import { expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { createLecture, moveFileToLecture } from "./course_writes.ts";
import { setExamCoverageRange, syncCourseExamLectureRanges } from "./exam_coverage.ts";

/**
 * vi.mock is moved above the imports, so the function it uses has to be hoisted as well.
 */
const changed = vi.hoisted(() => vi.fn());
vi.mock("#client/cards/exams/exam_dates.ts", () => ({ changeExamDocuments: changed, setExamDateForDeck: vi.fn() }));

test("an exam follows the lectures of its course until somebody has put something else on it", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const exam = await createChildZib(course, { key: ["Midterm"] });
  const { Deck } = BuiltInPowerupCode;
  const inAWeek = addDays(new Date(), 7).toISOString();
  await exam.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, inAWeek);
  await setExamCoverageRange(exam, { start: { type: "course_start" }, end: { type: "exam_date" } });
  const [first, second] = [
    await createLecture(course, "Cells", toDayText(new Date())),
    await createLecture(course, "Genes", toDayText(new Date())),
  ];
  const summary = await createChildZib(course, { key: ["My summary"] });
  await exam.setSources([first]);
  await syncCourseExamLectureRanges(course);
  expect(changed).toHaveBeenLastCalledWith(exam, [first, second], { pauseUndoRedo: true });
  // The summary is neither a lecture nor a lecture's file, so the exam counts as chosen by hand
  // and the call count stays at one.
  await exam.setSources([first, summary]);
  await syncCourseExamLectureRanges(course);
  expect(changed).toHaveBeenCalledOnce();
  // What was just taken off a lecture is nobody's choice.
  await syncCourseExamLectureRanges(course, summary);
  expect(changed).toHaveBeenCalledTimes(2);
  // Nor is the file of a lecture that is gone.
  const slides = await createChildZib(course, { key: ["Slides"] });
  await moveFileToLecture(slides, undefined, first);
  await exam.setSources([first, second]);
  // This sync stores the id of the slides in coveredIds, the only trace of them once their lecture
  // is removed.
  await syncCourseExamLectureRanges(course);
  await exam.setSources([first, second, slides]);
  await first.remove("test");
  await syncCourseExamLectureRanges(course);
  expect(changed).toHaveBeenLastCalledWith(exam, [second], { pauseUndoRedo: true });
});
