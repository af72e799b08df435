/*
 * Pins the window in which a calendar event's reminder fires, by creating events below a test
 * outline and asking about the one second that ends at a given moment.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { createCalendarEvent } from "./calendar_events.ts";
import { doesEventRemind } from "./event_reminders.ts";

test("an event reminds so many minutes before it begins, also on the evening before", async () => {
  registerBuiltInPowerups([]);
  const parent = (await openOutline("course"))("course");
  const eventAt = (time: string | undefined, reminderOffsetMinutes?: number) =>
    createCalendarEvent({ title: "Learning session", parent, date: "2026-03-09", time, reminderOffsetMinutes });
  const remindsAt = async (event: Promise<Awaited<ReturnType<typeof eventAt>>>, moment: string) => {
    const time = +new Date(moment);
    return doesEventRemind(await event, time - 1000, time);
  };
  expect(await remindsAt(eventAt("16:00", 0), "2026-03-09T16:00")).toBe(true);
  expect(await remindsAt(eventAt("16:00", 0), "2026-03-09T16:01")).toBe(false);
  // Shifted by ten minutes, the second that ends at 23:55 on March 8 ends at 00:05 on March 9, so
  // the event's day is found although the moment lies on the day before.
  expect(await remindsAt(eventAt("00:05", 10), "2026-03-08T23:55")).toBe(true);
  expect(await remindsAt(eventAt("16:00"), "2026-03-09T16:00")).toBe(false);
  expect(await remindsAt(eventAt(undefined, 0), "2026-03-09T00:00")).toBe(false);
});
