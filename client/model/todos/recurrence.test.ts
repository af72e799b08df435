import { expect, test } from "vitest";
import { parseRecurrence } from "./recurrence.ts";

test("a stored text that names no kind does not repeat, also when every object has that name", () => {
  expect(["Weekly", "Hourly", "constructor"].map(parseRecurrence)).toEqual(["Weekly", "None", "None"]);
});
