import { expect, test } from "vitest";
import { isDayOfRabbit } from "./auto_answer.ts";

test.each([
  [new Date(2027, 2, 31, 23), false],
  // The day has not begun for those who are still up.
  [new Date(2027, 3, 1, 1), false],
  [new Date(2027, 3, 1, 12), true],
  [new Date(2027, 3, 2, 1), true],
  [new Date(2027, 3, 2, 12), false],
])("the rabbit comes at %s: %s", (now, isThere) => {
  expect(isDayOfRabbit(now.getTime())).toBe(isThere);
});
