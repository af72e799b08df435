/*
 * Checks how an outline is cut into topics, how earlier sections mark them as known, and which
 * lines are left when some topics are wanted.
 */
import { expect, test } from "vitest";
import { buildLessonTopics, linesBesides } from "./lesson_topics.ts";

/**
 * "# Cells" and "# Plants" have no bullets directly below them, so they are no topics themselves.
 * "Parts" stands under both.
 */
const outlineText = [
  "# Cells",
  "## Parts",
  "- Nucleus holds DNA",
  "- A wall",
  "## Size",
  "- Very small",
  "# Plants",
  "## Parts",
  "- Leaves",
];

// The nucleus bullet matches despite its capital and the exclamation mark, but "A wall" does not:
// one of two is "partly". "Size" has its only bullet matched, which makes it "known".
test("Topics are the headings that say something; a second one of the same name has its group in front", () => {
  const known = { sectionId: "s1", title: "Before", outlineText: ["- nucleus holds DNA!", "- very small"] };
  const topics = buildLessonTopics({ outlineText }, [known]);
  expect(topics.map(({ key, coverage, sources }) => [key, coverage, sources.length])).toEqual([
    ["Parts", "partly", 1],
    ["Size", "known", 1],
    ["Plants › Parts", "none", 0],
  ]);
  expect(topics[0].lines).toEqual(outlineText.slice(1, 4));
});

// Left and right have changed places: the words agree, the meaning is the opposite. So the source
// is named while the coverage stays "none".
test("A line that says the same in its own way names its source, and leaves out nothing", () => {
  const learnt = ["- The left half of the brain moves the right hand", "- Its surface is folded"];
  const own = ["- The right half of the brain moves the left hand", "- Neurons fire"];
  const topics = buildLessonTopics({ outlineText: own }, [{ sectionId: "s1", title: "Before", outlineText: learnt }]);
  expect(topics.map(({ coverage, sources }) => [coverage, sources.length])).toEqual([
    ["none", 1],
    ["none", 0],
  ]);
});

test("Without headings each bullet is one", () => {
  expect(buildLessonTopics({ outlineText: ["- a", "- b"] }).map(({ title }) => title)).toEqual(["a", "b"]);
});

// The first "Parts" goes as a whole, with its wall. The two bare top headings are missing as well,
// since they belong to no topic.
test("A lesson on what was missed leaves out the topics that have nothing of it", () => {
  const nucleus = new Set(["1.1"]);
  expect(linesBesides({ outlineText }, nucleus)).toEqual([...outlineText.slice(4, 6), ...outlineText.slice(7)]);
});
