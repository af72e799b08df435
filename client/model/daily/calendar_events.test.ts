/*
 * Checks what an event stores, on which days a repeated one falls, and what becomes of its notes
 * when its past or a single day is split off. Each test opens a small outline of its own.
 * Recurrence, end and left-out days are written straight into the powerup's slots, since
 * createCalendarEvent takes none of them. An event that is split off is expected as the last child
 * of the same parent, where the tests pick it up.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import {
  calendarEventInfoOf,
  calendarEventTitle,
  createCalendarEvent,
  daysOfEvent,
  hasEventBegunBefore,
  nextDayOfEvent,
  setCalendarEventInfo,
} from "./calendar_events.ts";
import { hasNotesOfPastEvent, isMoreThanDay, keepEventBefore, leaveOutDay, moveOneOfEvent } from "./past_events.ts";

test("an event keeps its times, a reminder at its very start too, and stays one without them", async () => {
  registerBuiltInPowerups([]);
  const parent = (await openOutline("course"))("course");
  // An offset of 0 is a reminder, unlike a missing one. It would be lost if the code tested the
  // number for truth.
  const times = { endTime: "15:00", reminderOffsetMinutes: 0 };
  const event = await createCalendarEvent({ title: "Exam", parent, date: "2026-03-09", time: "14:30", ...times });
  expect(calendarEventInfoOf(event)).toEqual({ startDate: "2026-03-09", startTime: "14:30", ...times });
  // The machine's language decides between forms such as 2:30 PM and 14:30, so only the minutes
  // and the title are matched.
  expect(calendarEventTitle(event)).toMatch(/30.* Exam$/);
  await setCalendarEventInfo(event, { startDate: "2026-03-10" });
  // The new info replaces the old one as a whole: what it leaves out is cleared, and without a
  // start time the title stands alone.
  expect([calendarEventInfoOf(event), calendarEventTitle(event)]).toEqual([{ startDate: "2026-03-10" }, "Exam"]);
});

test("a repeated event happens on its days but those left out, the first among them", async () => {
  registerBuiltInPowerups([]);
  const parent = (await openOutline("course"))("course");
  const event = await createCalendarEvent({ title: "Rent", parent, date: "2026-01-31" });
  // Not repeated yet, so nothing comes after January 31 and the answer falls back to the day on
  // which it began.
  expect(nextDayOfEvent(event, "2026-02-01")).toBe("2026-01-31");
  const { Calendar } = BuiltInPowerupCode;
  const { EndDate, ExcludedDates, Recurrence } = PowerupSlotCodes.Calendar;
  await event.setPowerupPropertyAsEnum(Calendar, Recurrence, "Monthly");
  await event.setPowerupPropertyAsEnum(Calendar, ExcludedDates, "2026-01-31,2026-03-31");
  await event.setPowerupPropertyAsEnum(Calendar, EndDate, "2026-05-31");
  // Counted from the 31st, shorter months use their last day. January 31 and March 31 are left
  // out, and May 31 is still in because the end day is included.
  const days = ["2026-02-28", "2026-04-30", "2026-05-31"];
  expect(daysOfEvent(event, { from: "2026-01-01", to: "2026-12-31" })).toEqual(days);
  expect(daysOfEvent(event, { from: "2026-04-30", to: "2026-05-30" })).toEqual(["2026-04-30"]);
  // The next one would be March 31, which is left out, so the search goes on to April.
  expect(nextDayOfEvent(event, "2026-03-01")).toBe("2026-04-30");
});

test("what a repeated event has been stays as an event of its own, as private as it was", async () => {
  registerBuiltInPowerups([]);
  const parent = (await openOutline("ward"))("ward");
  const times = { endTime: "10:00", reminderOffsetMinutes: 5 };
  const round = await createCalendarEvent({ title: "Round", parent, date: "2026-01-05", time: "09:00", ...times });
  // An event that begins on this very day has no day before it.
  expect(hasEventBegunBefore(round, "2026-01-05")).toBe(false);
  const { Calendar } = BuiltInPowerupCode;
  const { ExcludedDates, Recurrence } = PowerupSlotCodes.Calendar;
  await round.setPowerupPropertyAsEnum(Calendar, Recurrence, "Weekly");
  await round.setPowerupPropertyAsEnum(Calendar, ExcludedDates, "2026-01-05,2026-01-19");
  await round.setIsPrivate(true);
  // With January 5 left out, the first real day is the 12th. Nothing lies before the 12th itself,
  // but something does before the 13th.
  expect(["2026-01-12", "2026-01-13"].map((day) => hasEventBegunBefore(round, day))).toEqual([false, true]);
  await keepEventBefore(round, "2026-02-02");
  const past = (await parent.childrenZibAsync()).at(-1)!;
  expect(past._id).not.toBe(round._id);
  // The weekly days before February 2 are January 5, 12, 19 and 26, less the two left out. The
  // range runs to December to show that the past event has an end.
  expect(daysOfEvent(past, { from: "2026-01-01", to: "2026-12-31" })).toEqual(["2026-01-12", "2026-01-26"]);
  expect(calendarEventInfoOf(past)).toEqual(calendarEventInfoOf(round));
  expect([past.getKeyAsString(), past.getDirectlyHasPrivatePowerup()]).toEqual(["Round", true]);
});

test("its notes are seen in the past too, in one frame each time, and stay where they are", async () => {
  registerBuiltInPowerups([]);
  // The draft has no text, so it is not expected in the frames below.
  const find = await openOutline("ward\n  round\n    minutes\n    draft", { draft: { key: [] } });
  const [parent, round] = [find("ward"), find("round")];
  await setCalendarEventInfo(round, { startDate: "2026-01-05" });
  await round.setPowerupPropertyAsEnum(BuiltInPowerupCode.Calendar, PowerupSlotCodes.Calendar.Recurrence, "Weekly");
  await round.setIsDocument(true);
  expect(await hasNotesOfPastEvent(round)).toBe(false);
  await keepEventBefore(round, "2026-02-02");
  expect(await hasNotesOfPastEvent(round)).toBe(true);
  const past = (await parent.childrenZibAsync()).at(-1)!;
  // Splitting the past event once more must give the third event its own frame around the same
  // notes, not a frame around a frame.
  await keepEventBefore(past, "2026-01-19");
  const events = await parent.childrenZibAsync();
  const shown = async (event: ZibObject) => {
    const frames = await event.childrenZibAsync();
    return frames.map((frame) => frame.directlyIncludedZibIds().join());
  };
  expect(await Promise.all(events.slice(1).map(shown))).toEqual([["minutes"], ["minutes"]]);
  // Being a document stays with the event that goes on. Its past parts are none.
  expect(events.map((event) => event.isTaggedAsDocument())).toEqual([true, false, false]);
  expect(idsOf(await round.childrenZibAsync())).toEqual(["minutes", "draft"]);
});

test("one day that is moved leaves all others where they are, and shows the notes of the block", async () => {
  const find = await openOutline("ward\n  shift\n    handover");
  const [parent, shift] = [find("ward"), find("shift")];
  await setCalendarEventInfo(shift, { startDate: "2026-01-04", startTime: "22:00", reminderOffsetMinutes: 5 });
  const { Calendar } = BuiltInPowerupCode;
  const { EndDate, Recurrence } = PowerupSlotCodes.Calendar;
  await shift.setPowerupPropertyAsEnum(Calendar, Recurrence, "Daily");
  await shift.setPowerupPropertyAsEnum(Calendar, EndDate, "2026-01-07");
  await moveOneOfEvent(shift, "2026-01-04", "2026-01-09", { startTime: "21:00" });
  const moved = (await parent.childrenZibAsync()).at(-1)!;
  const january = { from: "2026-01-01", to: "2026-01-31" };
  // Of the days from the 4th to the 7th only the 4th is gone. The moved one stands alone on the
  // 9th, beyond the end of the others.
  expect(daysOfEvent(shift, january)).toEqual(["2026-01-05", "2026-01-06", "2026-01-07"]);
  expect(daysOfEvent(moved, january)).toEqual(["2026-01-09"]);
  // Only the start time was given anew. The reminder is carried over.
  expect(calendarEventInfoOf(moved)).toMatchObject({ startTime: "21:00", reminderOffsetMinutes: 5 });
  expect((await moved.childrenZibAsync())[0].directlyIncludedZibIds()).toEqual(["handover"]);
  // The last day goes alone, too, while another event shows the notes.
  await leaveOutDay(shift, "2026-01-05");
  await leaveOutDay(shift, "2026-01-07");
  // Only the 6th is left by now, yet it counts as more than a day as long as the moved event shows
  // the handover. Once that event is removed, it no longer does.
  expect(await isMoreThanDay(shift, "2026-01-06")).toBe(true);
  await moved.remove(RemoveReason.DELETE_EVENT);
  expect(await isMoreThanDay(shift, "2026-01-06")).toBe(false);
});
