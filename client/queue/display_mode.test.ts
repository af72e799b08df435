/*
 * Checks how a place in the rollout becomes a date, and that the date itself already counts as
 * reached.
 */
import { expect, test } from "vitest";
import { beautifulQueueRolloutDate, hasBeautifulQueueRolloutReached, rolloutDateForBucket } from "./display_mode.ts";

// The first 5 percent share the first day. For 0.525 the share is 0.475 / 0.95 = 0.5, so 14 of 28
// days.
test.each([
  [0.03, "2026-10-27"],
  [0.05, "2026-10-27"],
  [0.525, "2026-11-10"],
  [1, "2026-11-24"],
])("the bucket %f is reached on %s", (bucket, date) => {
  expect(rolloutDateForBucket(bucket)).toEqual(new Date(date));
});

test("an account is reached on its date, the user of an application without a backend never", () => {
  const user = { _id: "someone", rights: [], roles: [], experiments: [] };
  const date = beautifulQueueRolloutDate(user._id).getTime();
  expect([date - 1, date].map((now) => hasBeautifulQueueRolloutReached(user, now))).toEqual([false, true]);
  expect(hasBeautifulQueueRolloutReached(undefined, Date.UTC(2030, 0))).toBe(false);
});
