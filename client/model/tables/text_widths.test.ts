/*
 * Checks widths in pixels that follow from counting letters alone.
 */
import { expect, test } from "vitest";
import { widthsOfTexts } from "./text_widths.ts";

test("columns are as wide as their texts, and all of them fit on the page", () => {
  const [short, long] = ["a", "A sentence of some thirty letters"];
  // 33 letters * 7.5 + 26 = 273.5, rounded up to 274.
  expect(widthsOfTexts([[short, long], [short]], 2)).toEqual([80, 274]);
  const many = widthsOfTexts([[short, long.repeat(9), long.repeat(9), long.repeat(9)]], 4);
  expect(many.reduce((sum, width) => sum + width)).toBeLessThan(760);
  expect(many[1]).toBeGreaterThan(2 * many[0]!);
  expect(widthsOfTexts([["Meaning", short]], 2)).toEqual([96, 80]);
  // The heading needs 13 * 10 + 26 = 156 and keeps it; the long columns give up the room.
  const [word, ...others] = widthsOfTexts([["Pronunciation", long.repeat(9), long.repeat(9), long.repeat(9)]], 4);
  expect(word).toBe(156);
  expect(others.reduce((sum, width) => sum + width, 156)).toBeLessThanOrEqual(692);
  // Together these words need 800, more than the page has, so none shrinks.
  const words = ["Councillor", "Frauenburg", "Correspondence", "Handwriting", "Astronomer", "Manuscript"];
  expect(widthsOfTexts([words], 6)).toEqual([126, 126, 160, 136, 126, 126]);
});
