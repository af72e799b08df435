import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { loadCourseItems } from "./course_items.ts";
import { createLecture } from "./course_writes.ts";

test("a lecture that is held every week comes up again after its first day", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  const inDays = (days: number) => toDayText(addDays(new Date(), days));
  const lecture = await createLecture(course, "Cells", inDays(-6));
  const { Calendar } = BuiltInPowerupCode;
  await lecture.setPowerupPropertyAsEnum(Calendar, PowerupSlotCodes.Calendar.Recurrence, "Weekly");
  const { deadlines, lectures } = await loadCourseItems(course);
  expect(deadlines).toMatchObject([{ kind: "lecture", day: inDays(1) }]);
  expect(lectures).toMatchObject([{ day: inDays(-6) }]);
});
