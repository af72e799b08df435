/*
 * Checks both range functions at, just below and just above their limits.
 */
import { expect, test } from "vitest";
import { isAtOrBeforeCursor, isInHalfOpenRange } from "./time_ranges.ts";

test("ranges begin after their first moment, and a cursor without an id has passed all of its own", () => {
  expect([5, 6, 10, 11, null].map((value) => isInHalfOpenRange(value, 5, 10))).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
  const hasPassed = (time: number, id: string, cursorId?: string) => isAtOrBeforeCursor(time, id, 7, cursorId);
  // At the cursor's own time 7 the id decides: "b" is passed and "c" is not, unless the cursor has
  // no id.
  expect([
    hasPassed(6, "c", "b"),
    hasPassed(7, "b"),
    hasPassed(7, "b", "b"),
    hasPassed(7, "c", "b"),
    hasPassed(8, "a"),
  ]).toEqual([true, true, true, false, false]);
});
