/*
 * Tests how weekly classes and a term become dated lectures, and which of those lectures an exam
 * covers. Sessions are counted in several time zones, then merged with listed lectures, and at
 * last a coverage is turned into ranges of lecture numbers.
 */
import { afterEach, expect, test } from "vitest";
import type { ScheduleItem } from "./class_todos.ts";
import { lecturesCoveredBy, lecturesOfTerm, rangesOf, sessionsOf } from "./weekly_sessions.ts";

const timeZone = process.env.TZ;
afterEach(() => {
  process.env.TZ = timeZone;
});

const weekly = (...days: string[]) => ({ title: "Biology", days, startTime: "9:00", endTime: "08:00" });

test.each(["Europe/Berlin", "America/New_York", "Africa/Cairo"])(
  "the clocks change in %s, and no class is lost",
  (zone) => {
    // The term spans the autumn clock change of the zone, so stepping by a fixed 24 hours could
    // repeat or lose a day.
    process.env.TZ = zone;
    const term = { start: "2026-10-05", end: "2026-12-18" };
    const fridays = sessionsOf([weekly("Friday")], term);
    // The Fridays from 9 October to 18 December make 11 only if the last day of the term counts.
    expect([fridays.length, fridays.at(-1)?.dueDate]).toEqual([11, "2026-12-18"]);
    expect(sessionsOf([weekly("SU")], term)).toHaveLength(10);
    // The limit of one year ends this on 4 October 2027, again a Monday: 53 Mondays and 52
    // Wednesdays.
    expect(sessionsOf([weekly("mon", "Wed")], { start: "2026-10-05", end: "2028-12-18" })).toHaveLength(105);
  },
);

const lecture = (dueDate: string, dueTime: string | null = null, title = "Listed"): ScheduleItem => ({
  title,
  dueDate,
  dueTime,
  endTime: null,
  evidence: title,
  kind: "lecture",
});

test("what a schedule lists takes the place of the weekly class, and topics name the others", () => {
  // Without a time, a listed lecture replaces any class of its day. The one at 14:00 leaves the
  // class at 9:00 in place.
  const listed = [lecture("2026-10-05"), lecture("2026-10-07", "14:00")];
  const term = { start: "2026-10-05", end: "2026-10-14" };
  const lectures = lecturesOfTerm(listed, [weekly("mo", "we")], [{ week: 2, title: "Membranes" }], term);
  expect(lectures.map(({ dueDate, title }) => `${dueDate} ${title}`)).toEqual([
    "2026-10-05 Listed",
    "2026-10-07 Listed",
    "2026-10-07 Biology",
    "2026-10-12 Membranes",
    "2026-10-14 Membranes",
  ]);
});

// The midterm on the 20th leaves lectures 4 and 5, while a title that no exam has sets no lower
// bound.
test.each([
  [{}, "1–5"],
  [{ startsAfterExam: " midterm " }, "4–5"],
  [{ startsAfterExam: "Another" }, "1–5"],
  [{ fromDate: "2026-10-12", toDate: "2026-10-19" }, "2–3"],
])("an exam with the coverage %j asks about the lectures %s", (coverage, expected) => {
  const lectures = ["05", "12", "19", "26", "30"].map((day) => lecture(`2026-10-${day}`));
  const midterm: ScheduleItem = { ...lecture("2026-10-20", null, "Midterm"), kind: "exam" };
  const final: ScheduleItem = { ...lecture("2026-10-31", null, "Final"), kind: "exam", coverage };
  expect(rangesOf(lecturesCoveredBy(final, [midterm, final], lectures))).toBe(expected);
});
