import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import {
  calendarEventInfoOf,
  calendarEventTitle,
  createCalendarEvent,
  setCalendarEventInfo,
} from "./calendar_events.ts";

test("an event keeps its times, a reminder at its very start too, and stays one without them", async () => {
  registerBuiltInPowerups([]);
  const parent = (await openOutline("course"))("course");
  const times = { endTime: "15:00", reminderOffsetMinutes: 0 };
  const event = await createCalendarEvent({ title: "Exam", parent, date: "2026-03-09", time: "14:30", ...times });
  expect(calendarEventInfoOf(event)).toEqual({ startDate: "2026-03-09", startTime: "14:30", ...times });
  expect(calendarEventTitle(event)).toMatch(/30.* Exam$/);
  await setCalendarEventInfo(event, { startDate: "2026-03-10" });
  expect([calendarEventInfoOf(event), calendarEventTitle(event)]).toEqual([{ startDate: "2026-03-10" }, "Exam"]);
});
