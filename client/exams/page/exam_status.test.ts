/*
 * Checks which label wins for each pairing of reviews left and state of new content.
 */
import { expect, test } from "vitest";
import type { LearnNewStatusKind } from "#client/cards/learning_plan/exam_content.ts";
import { examStatusOf } from "./exam_status.ts";

test.each<[number, LearnNewStatusKind | undefined, string]>([
  [3, "study_more_today", "Study more today"],
  [0, "study_more_today", "Learn more today"],
  [0, "significantly_behind", "significantly_behind"],
  [0, "needs_attention", "needs_attention"],
  [0, "on_track", "On Track"],
  [0, undefined, "On Track"],
])("%i reviews left, new content %s: %s", (reviews, kind, label) => {
  // Without a kind no status is passed at all. The label repeats the kind, which shows when it
  // comes through unchanged.
  const isWarning = kind !== "on_track";
  expect(examStatusOf(reviews, kind && { kind, label: kind, tooltip: "", isWarning }).label).toBe(label);
});
