/*
 * Gives readDetectedText answers with and without prose around the JSON, and checks which labels
 * come out and how large a cover gets.
 */
import { expect, test } from "vitest";
import { readDetectedText } from "./detected_text.ts";

/**
 * At this size "Optic" reaches from 100 to 180 and "nerve" begins at 185: a space of 5, below the
 * 8 that separates labels.
 */
const size = { width: 1000, height: 500 };
const block = (text: unknown, x: number, y = 0.1, width = 0.08) => ({ x, y, width, height: 0.04, text });

test.each([
  ["words of one label make one cover", [block("nerve", 0.185), block("Optic", 0.1)], ["Optic nerve"]],
  ["labels apart have their own", [block("Iris", 0.1), block("Lens", 0.5)], ["Iris", "Lens"]],
  ["what is no place in the picture is left out", [block("x", 7), block("y", Number.NaN), block(3, 0.1)], []],
])("%s", (_, blocks, labels) => {
  const found = readDetectedText(`Here you are: ${JSON.stringify(blocks)}`, size);
  expect(found.map(({ detectedText }) => detectedText)).toEqual(labels);
});

test("a cover is large enough to be taken, around the middle of its word", () => {
  const [cover] = readDetectedText(JSON.stringify([block("i", 0.5, 0.5, 0.004)]), size);
  // 0.004 of 1000 is 4 pixels, raised to 24, and 4 of padding on each side makes 32. The middle
  // stays at 500 + 2.
  expect([cover!.width, cover!.x + cover!.width / 2]).toEqual([32, expect.closeTo(502)]);
});
