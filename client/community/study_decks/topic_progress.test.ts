/*
 * Checks how marks from cards and quizzes become one level for a topic, and which topics count
 * once one is skipped. Both tests change copies of one small outline.
 */
import { expect, test } from "vitest";
import { buildTopicTree, changeTopics } from "#client/learning/plan/state/topic_tree.ts";
import type { TopicMastery } from "#client/records/learning_source.ts";
import { topicProgressIn } from "./topic_progress.ts";

/**
 * Four headings, but three entries in the results below: Cell has topics beneath it and gets no
 * entry itself.
 */
const cell = buildTopicTree(["# Cell", "## Wall", "## Core", "# Water"]);

// The last row matters most: one wrong answer outweighs a right one.
test.each<[TopicMastery, TopicMastery, string]>([
  ["not_practiced", "not_practiced", "not_learned"],
  ["got_right", "not_practiced", "demonstrated_recall"],
  ["not_practiced", "got_right", "demonstrated_application"],
  ["got_wrong", "got_right", "got_wrong"],
])("cards %s and quiz %s: %s", (flashcard_mastery, quiz_mastery, level) => {
  const tree = changeTopics(cell, (topic) => ({ ...topic, flashcard_mastery, quiz_mastery }));
  expect(topicProgressIn(tree).map((topic) => topic.level)).toEqual([level, level, level]);
});

test("what stands below a skipped topic is shown, and does not count", () => {
  // Only Cell is marked as skipped; Wall and Core must inherit it through their paths.
  const tree = changeTopics(cell, (topic) => ({ ...topic, skipped: topic.title === "Cell" }));
  expect(topicProgressIn(tree).map(({ isCounted, title }) => [title, isCounted])).toEqual([
    ["Wall", false],
    ["Core", false],
    ["Water", true],
  ]);
});
