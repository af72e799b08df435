/*
 * Covers planning a session: how its end is worked out, what its calendar title may reveal, and
 * that typed homework lands on the same day as the event.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { loadCourseItems } from "../record/course_items.ts";
import { endOfSession, scheduleLearningSession } from "./schedule_session.ts";

// 23:30 is minute 1410, and 45 more make 1455, past the 1440 of a day, so the end is cut to 23:59.
// The last row is plain arithmetic: 150 and 45 give 195, which is 03:15.
test.each([
  ["10:00", 90, "11:30"],
  ["23:30", 45, "23:59"],
  ["02:30", 45, "03:15"],
])("a session at %s of %s minutes ends at %s", (time, minutes, end) => expect(endOfSession(time, minutes)).toBe(end));

test("a planned session has no name of a private note in its title", async () => {
  registerBuiltInPowerups([]);
  // The name of the course refers to a private note.
  const zib = await openOutline("course\nZebra", {
    course: { [ZibFieldKeys.KEY]: ["Care for ", { i: RichTextElementKind.ZIB, _id: "Zebra" }] },
    Zebra: { [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  const session = { course: zib("course"), date: "2030-01-02", time: "10:00", minutes: 50 };
  // The reference is dropped and the space before it stays.
  expect((await scheduleLearningSession(session)).key).toEqual(["Learning session: Care for "]);
});

test("the homework that was typed for a planned session is due on its day", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  await scheduleLearningSession({ course, date: "2030-01-02", time: "10:00", minutes: 50, homework: "Read chapter 5" });
  const { deadlines } = await loadCourseItems(course);
  // Matching an array also checks its length and order.
  expect(deadlines).toMatchObject([
    { kind: "task", title: "Read chapter 5", day: "2030-01-02" },
    { kind: "event", day: "2030-01-02" },
  ]);
});
