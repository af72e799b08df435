/*
 * Checks which units the question names for a length, including a whole hour and 0 seconds.
 */
import { expect, test } from "vitest";
import { deleteRecordingDurationText } from "./delete_question.ts";

test.each([
  [3660, "1 hours and 1 minutes"],
  [3600, "1 hours of"],
  [61, "1 minutes of"],
  [59.9, "59 seconds"],
  [0, "1 seconds"],
])("%d seconds are told as %s", (seconds, told) => {
  expect(deleteRecordingDurationText(seconds)).toContain(`delete ${told}`);
});
