/*
 * Checks the outline helpers on three short turns: which model output is accepted, how turn
 * numbers become times, and where a long text is split.
 */
import { expect, test } from "vitest";
import { chunksOf, paragraphsOf, readOutline, spokenText, withTimes } from "./outline.ts";

/**
 * A turn starts at its number times 1000, so the expected time marks below follow from the numbers
 * alone.
 */
const turn = (turn_order: number, transcript: string) => ({
  turn_order,
  transcript,
  unixTimestampOfStartOfTurn: 0,
  words: [{ start: turn_order * 1000 }],
});
const turns = [turn(1, "So, light is caught."), turn(2, "By chlorophyll"), turn(3, "Then water is split")];

test("what a model writes is taken only when it is an outline of what was said", () => {
  const outline = "# Light\n- Light is caught [1]\n  - By chlorophyll [2]";
  expect(readOutline(`<TRANSCRIPT>\n${outline}\n</TRANSCRIPT>`, turns)).toBe(outline);
  // In turn: no turn is named, a line is neither heading nor bullet, turn 7 doesn't exist, and a
  // bullet names no turn.
  for (const nonsense of ["", "Here is your outline:\n- Light [1]", "- Light [7]", "- Light"]) {
    expect(readOutline(nonsense, turns)).toBeUndefined();
  }
});

test("bullets get the times of their turns, and paragraphs that of their first sentence", () => {
  const timed = withTimes("# Light\n- Light is caught [1]\n  - By chlorophyll [2]\n# Water\n- It is split [3]", turns);
  const at = (seconds: number) => `<turn_timestamp>${seconds * 1000}</turn_timestamp>`;
  expect(timed).toBe(`# Light\n- ${at(1)}Light is caught\n  - ${at(2)}By chlorophyll\n# Water\n- ${at(3)}It is split`);
  expect(paragraphsOf(timed).split("\n\n")).toEqual([
    "# Light",
    `${at(1)}Light is caught. By chlorophyll.`,
    "# Water",
    `${at(3)}It is split.`,
  ]);
  expect(spokenText(turns.slice(0, 1))).toBe(`${at(1)}So, light is caught.`);
});

test("a long lecture is told in parts that begin with a turn", () => {
  // Turn 1 has 4 words, fewer than 5, so turn 2 joins it. That makes 6, and turn 3 begins a new
  // part.
  expect(chunksOf(turns, 5).map((chunk) => chunk.map(({ turn_order }) => turn_order))).toEqual([[1, 2], [3]]);
});
