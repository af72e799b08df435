import { expect, test } from "vitest";
import { groupFeedback } from "./grouped_feedback.ts";

test("each tutorial has its newest feedback first, and that without a time last", () => {
  const said = (tutorial: string, feedback: string, timestamp?: number) => ({
    tutorial,
    feedback,
    timestamp,
    user: "u",
  });
  const groups = groupFeedback([
    said("Cards", "a"),
    said("Tags", "b", 1),
    said("Cards", "c", 2),
    said("Cards", "d", 3),
  ]);
  const texts = groups.map(([tutorial, entries]) => [tutorial, ...entries.map(({ feedback }) => feedback)]);
  expect(texts).toEqual([
    ["Cards", "d", "c", "a"],
    ["Tags", "b"],
  ]);
});
