/*
 * Checks when a lecture's published title gets its day added, using a plain document and three
 * lectures below the same course.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { createCalendarEvent } from "./calendar_events.ts";
import { titleToPublish } from "./title_to_publish.ts";

test("lectures that are called alike bear their days for others, and those with a name of their own don't", async () => {
  registerBuiltInPowerups([]);
  const find = await openOutline("course\n  Statistics");
  const lectures = await Promise.all(
    [
      ["Statistics", "2026-01-07"],
      ["Statistics", "2026-01-14"],
      ["Guest lecture", "2026-01-21"],
    ].map(async ([title, date]) => {
      const lecture = await createCalendarEvent({ title: title!, date: date!, parent: find("course") });
      await lecture.addPowerupByCode(BuiltInPowerupCode.Lecture);
      return lecture;
    }),
  );
  // Asked only once all lectures exist, because each title depends on its siblings. The plain
  // "Statistics" keeps its bare name since it lacks the Lecture powerup, and "Guest lecture" has
  // no namesake.
  const titles = await Promise.all([find("Statistics"), ...lectures].map(titleToPublish));
  expect(titles).toEqual(["Statistics", "Statistics, Jan 7", "Statistics, Jan 14", "Guest lecture"]);
});
