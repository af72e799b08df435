/*
 * Checks what counts as read, how it survives storing, and what becomes of unusable records.
 */
import { expect, test } from "vitest";
import { ReadParts } from "./read_parts.ts";

test("only what stood on screen for a while counts as read, and does again after the next opening", () => {
  const parts = new ReadParts(undefined);
  for (let second = 0; second < 3; second++) parts.see(0, 0.2);
  parts.see(0.8, 1);
  for (let second = 0; second < 3; second++) parts.see(0.5, 0.6);
  expect(parts.ranges).toEqual([
    [0, 0.2],
    [0.5, 0.6],
  ]);
  // The ranges cover 40 and 20 of the 200 parts: 60 of 200 are 30 percent.
  expect(new ReadParts(JSON.stringify(parts.ranges)).percentage).toBe(30);
});

test.each(["{", "[[1]]", '"x"'])("a damaged record is none: %s", (stored) => {
  expect(new ReadParts(stored).percentage).toBe(0);
});
