/*
 * Holds the clock at chosen moments and compares the three exam date texts for passed, near and
 * far exams.
 */
import { afterAll, expect, test, vi } from "vitest";
import { formatExamCountdown, formatExamDateLabel, formatExamDateShort } from "./exam_countdown.ts";

// Before the application takes the clock.
vi.hoisted(() => vi.useFakeTimers());
afterAll(() => void vi.useRealTimers());

test.each([
  [-1, "Passed", "Passed", "Passed"],
  [0, "Today", "Today", "Today"],
  [1, "Tomorrow", "Exam Tomorrow", "Tomorrow"],
  [6, "in 6 days", "Exam in 6 days", "Mar 16"],
  [7, "in 7 days", "Exam in 7 days", "Mar 17"],
  [80, "in 3 months", "Exam in 3 months", "May 29"],
])("an exam %i days away counts the same on the morning and in the night of a day", (days, countdown, label, short) => {
  const exam = new Date(2026, 2, 10 + days, 12);
  // Two at night on March 11 still belongs to the learning day of March 10, so each exam is
  // equally far away at all three moments.
  for (const now of [new Date(2026, 2, 10, 9), new Date(2026, 2, 10, 13), new Date(2026, 2, 11, 2)]) {
    vi.setSystemTime(now);
    expect([formatExamCountdown, formatExamDateLabel, formatExamDateShort].map((format) => format(exam))).toEqual([
      countdown,
      label,
      short,
    ]);
  }
});
