/*
 * Checks that durations are cut to whole units, not rounded.
 */
import { expect, test } from "vitest";
import { formatDuration, formatSecondsShort, ONE_DAY_MS } from "./durations.ts";

// 3725 seconds are 1 hr 2 min 5 sec; the short form drops the hour.
test.each([
  [formatDuration(0), "0 d 0 hr 0 min 0 sec"],
  [formatDuration(40 * ONE_DAY_MS + 3_661_999), "40 d 1 hr 1 min 1 sec"],
  [formatDuration(65_000, "HH:mm:ss"), "00:01:05"],
  [formatSecondsShort(3725), "2m5s"],
])("a duration is written as %s", (written, expected) => {
  expect(written).toBe(expected);
});
