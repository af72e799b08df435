/*
 * Checks that findTimes turns a timestamped transcript and outline lines into a span of time, and
 * that getSourceLocationLabel words each kind of location.
 */
import { expect, test } from "vitest";
import { findTimes, getSourceLocationLabel } from "./source_location.ts";

const transcript = `[00:00:05] Welcome everybody to this lecture.
[00:01:10] The sodium potassium pump moves charged particles outwards.
[00:02:00] Every cycle consumes energy from adenosine molecules.
[00:03:30] Next week we speak about muscles.`;

// The second line fits 1:10 best and the third 2:00, so the span starts at 70 s and runs until the
// next moment, 3:30 or 210 s. A line with nothing in common gives undefined.
test("A section of a recording begins where its words are first said, and ends with the moment after the last", () => {
  const outline = ["# The pump", "- The potassium pump moves particles", "- A cycle consumes energy"];
  const location = findTimes(transcript, outline)!;
  expect(location).toEqual({ kind: "time", startMs: 70_000, endMs: 210_000 });
  expect(getSourceLocationLabel(location)).toBe("1:10–3:30");
  expect(findTimes(transcript, ["- Photosynthesis happens in leaves"])).toBeUndefined();
});

test.each([
  [{ kind: "time", startMs: 70_000, endMs: 70_900 }, "1:10"],
  [{ kind: "heading", heading: "Ions", lastHeading: "Pumps" }, "Ions – Pumps"],
  [{ kind: "notes", firstBullet: "Ions", bulletCount: 3, zibId: "" }, "Ions · 3 bullets"],
] as const)("%j is called %s", (location, label) => {
  expect(getSourceLocationLabel(location)).toBe(label);
});
