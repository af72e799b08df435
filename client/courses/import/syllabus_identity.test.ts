/*
 * Checks that a short text passes whole and a long one is cut to two parts.
 */
import { expect, test } from "vitest";
import { excerptOfSyllabus } from "./syllabus_identity.ts";

test("of a long syllabus the beginning is read, and the part that speaks most of the course", () => {
  const short = "x".repeat(20_000);
  expect(excerptOfSyllabus(short)).toBe(short);
  // Has 38,024 characters; the window starting 6,000 into the rest is the first with both markers.
  const long = `${"a".repeat(10_000)}${"b".repeat(14_000)} Instructor and grading ${"c".repeat(14_000)}`;
  const [head, window] = excerptOfSyllabus(long).split("\n\n[…]\n\n");
  expect(head).toBe("a".repeat(10_000));
  expect(window).toHaveLength(10_000);
  expect(window).toContain("Instructor and grading");
});
