/*
 * Checks how an outline grows with the turns, using a `write` that makes one bullet of each turn
 * it is given.
 */
import { expect, test } from "vitest";
import { extendOutline, NO_OUTLINE } from "./live_outline.ts";

const turn = (turn_order: number, end_of_turn = true) => ({
  ...{ turn_order, end_of_turn, transcript: `Words ${turn_order}`, words: [], unixTimestampOfStartOfTurn: 0 },
});
const write = async (turns: readonly { turn_order?: number }[]) =>
  `# Section\n${turns.map(({ turn_order }) => `- Words [${turn_order}]`).join("\n")}`;

test("the last section grows with what is said, and what stands before it stays", async () => {
  // Turn 2 is still being spoken, so it gets no bullet and the highest turn is 1.
  const first = await extendOutline(NO_OUTLINE, [turn(0), turn(1), turn(2, false)], write);
  expect(first).toEqual({ text: "# Section\n- Words [0]\n- Words [1]", highestTurn: 1 });
  const begun = { text: `${first.text}\n# Another\n- More [2]`, highestTurn: 2 };
  const turns = [0, 1, 2, 3].map((order) => turn(order));
  // The last section begins with turn 2, so turns 2 and 3 are written in its place.
  const { text } = await extendOutline(begun, turns, write);
  expect(text).toBe("# Section\n- Words [0]\n- Words [1]\n# Section\n- Words [2]\n- Words [3]");
});

test("without new words nothing is written anew", async () => {
  const outline = { text: "# Section\n- Words [0]", highestTurn: 0 };
  // `toBe` asks for the very same object, not an equal one.
  expect(await extendOutline(outline, [turn(0), turn(1, false)], write)).toBe(outline);
});
