/*
 * Searches one text with hyphenated breaks and checks what is found as printed: “multi- tasking”
 * counts as “multitasking”, while “pre- and” never becomes “preand”.
 */
import { expect, test } from "vitest";
import { placesOf } from "./pdf_find.ts";

test.each([
  ["multitasking", ["multi- tasking", "multitasking"]],
  ["tasking", ["tasking", "tasking"]],
  ["preand", []],
  ["tasking and", ["tasking and"]],
])("%s is found as printed, also where it is parted", (sought, found) => {
  const text = "No pre- and multi- tasking and exam- ple multitasking";
  expect(placesOf(sought, text).map(({ start, end }) => text.slice(start, end))).toEqual(found);
});
