/*
 * Pins down how marked-up words become paragraphs, blocks, clipboard text and the decision to
 * scroll. The functions under test are pure, so each case feeds them plain strings and objects and
 * needs no player or page. Marks hold milliseconds, while files and finished blocks count in
 * seconds, which is why the expected numbers differ from those put in.
 */
import { describe, expect, test } from "vitest";
import {
  blocksOf,
  blocksOfRecording,
  copyOfBlocks,
  followPosition,
  mergeHeadings,
  spokenLinesOf,
} from "./transcript_text.ts";

/**
 * One mark as it stands in the stored text, with what was said after it.
 */
const turn = (time: number, text = "") => `<turn_timestamp>${time}</turn_timestamp>${text}`;
/**
 * Gives an exact number of words, to land right on the limits for the length of a paragraph.
 */
const words = (count: number) => Array.from({ length: count }, () => "word").join(" ");

describe("headings in what was spoken", () => {
  test("stand before the turn that they belong to", () => {
    // "Light" replaces "Lost", as the last heading before a turn counts. "Water" has the time 5000
    // and so goes before the first turn that isn't earlier, at 6000. The last heading has no turn
    // after it and vanishes.
    const outline = `# Lost\n# Light\n- ${turn(0)}a\n# Water\n- ${turn(5000)}b\n# Nothing after it`;
    const spoken = `${turn(0)}One.\n${turn(2000)}Two.\n${turn(6000)}Three.`;
    expect(mergeHeadings(spoken, outline).split("\n\n")).toEqual([
      "# Light",
      `${turn(0)}One. ${turn(2000)}Two.`,
      "# Water",
      `${turn(6000)}Three.`,
    ]);
  });

  test("are not added to a text that has some", () => {
    expect(mergeHeadings(`# Own\n${turn(0)}One.`, `# Other\n${turn(0)}a`)).toBe(`# Own\n${turn(0)}One.`);
  });
});

// The count is checked before a line is added: 50 and 100 are below 120, 150 is not, so the fourth
// turn starts anew. In the other cases the outline has a turn at 2, which ends a paragraph of 40
// words but not one of 39.
test.each([
  ["with 120 words", [50, 50, 50, 50], "", [150, 50]],
  ["with 40 where the outline begins something new", [40, 10], `- ${turn(2)}x`, [40, 10]],
  ["not with fewer", [39, 10], `- ${turn(2)}x`, [49]],
])("a paragraph ends %s", (_, lengths, outline, expected) => {
  const spoken = lengths.map((length, index) => turn(index + 1, words(length))).join("\n");
  const paragraphs = mergeHeadings(spoken, outline).split("\n\n");
  expect(paragraphs.map((each) => each.match(/word/g)!.length)).toEqual(expected);
});

test("what was heard before the connection was lost is shown, and the whole file can still be written down", () => {
  const words = { outlineWithTimestampsStep1: "", outlineWithTimestampsStep2: "", paragraphs: "Caught" };
  const files = [
    { name: "a", seconds: 4 },
    { name: "b", seconds: 6 },
  ];
  // The partial file gives its text and also opens a gap from 0 to 4. File b has no entry at all
  // and stretches the gap to 10.
  const spoken = { files: [{ ...words, outlineWithTimestampsStep3: "- Caught", isPartial: true }], turns: [] };
  expect(blocksOfRecording(spoken, files, "paragraphs")).toEqual([
    { kind: "text", text: "Caught" },
    { kind: "silent", start: 0, end: 10, audioFileNames: ["a", "b"] },
  ]);
});

test("the words of a later file have their times on the whole recording, and files without words are one gap", () => {
  const none = { outlineWithTimestampsStep1: "", outlineWithTimestampsStep2: "", paragraphs: "" };
  const outline = `# Light\n- ${turn(1500, "Caught")}\n  - <timestamp>2000</timestamp>Green`;
  const files = [
    { name: "a", seconds: 4 },
    { name: "b", seconds: 6 },
    { name: "c", seconds: 20 },
  ];
  // An outline of blanks counts as none, so a and b merge into one gap. File c starts at 10, which
  // puts its mark of 1500 at 11.5, and two blanks before a bullet make it level 2.
  const spoken = {
    files: [
      { ...none, outlineWithTimestampsStep3: " " },
      { ...none, outlineWithTimestampsStep3: "" },
      { ...none, outlineWithTimestampsStep3: outline },
    ],
    turns: [],
  };
  expect(blocksOfRecording(spoken, files, "notes")).toEqual([
    { kind: "silent", start: 0, end: 10, audioFileNames: ["a", "b"] },
    { kind: "heading", text: "Light" },
    { kind: "text", text: "Caught", seconds: 11.5, level: 1 },
    { kind: "text", text: "Green", seconds: 12, level: 2 },
  ]);
  expect(blocksOf("\n \n")).toEqual([]);
  const said = { ...none, outlineWithTimestampsStep2: turn(1500, "Caught"), outlineWithTimestampsStep3: "" };
  // Reads the spoken step and not the outline, whose emptiness doesn't matter here. The second
  // file starts at 4, hence 5.5.
  expect(spokenLinesOf({ files: [said, said], turns: [] }, files)).toEqual([
    { seconds: 1.5, text: "Caught" },
    { seconds: 5.5, text: "Caught" },
  ]);
  // The gap is missing from both forms, and a bullet of level 2 sits in two nested lists.
  expect(copyOfBlocks(blocksOfRecording(spoken, files, "notes"))).toEqual({
    text: "# Light\n- Caught\n  - Green",
    html: "<h2>Light</h2><ul><li>Caught</li></ul><ul><ul><li>Green</li></ul></ul>",
  });
});

test.each([
  ["the voice leaves the view", true, false, false, { scrolls: true, hasScrolled: false }],
  ["it does after the reader has scrolled", true, true, false, { scrolls: false, hasScrolled: true }],
  ["it comes back by itself", false, true, true, { scrolls: false, hasScrolled: false }],
])("%s", (_, wasInView, hasScrolled, isInView, expected) => {
  const before = { previousHighlightInView: wasInView, userHasScrolledSinceLastAutoScroll: hasScrolled };
  // The last argument says that nobody is seeking; during a seek, words coming into view would not
  // count as coming back.
  const { scrolls, following } = followPosition(before, isInView, false);
  expect({ scrolls, hasScrolled: following.userHasScrolledSinceLastAutoScroll }).toEqual(expected);
});
