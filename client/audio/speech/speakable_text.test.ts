import { expect, test } from "vitest";
import { partsOfSpeech, speakableText } from "./speakable_text.ts";

test.each([
  ["**Water** is `H2O`", "Water is H2O"],
  ["Then $a^2 + b^2 = c^2$ holds", "Then a squared + b squared equals c squared holds"],
  [String.raw`$$\frac{1}{\frac{x}{2}}$$`, "1 over x over 2"],
  [String.raw`$\alpha \leq \sqrt{x_1}$`, "alpha at most square root of x 1"],
  ["It costs 5$ or 6$", "It costs 5$ or 6$"],
  ["1,000,000+ cells, not 21,000,000 or 1,000,000.50", "one million plus cells, not 21,000,000 or 1,000,000.50"],
])("%s is read as %s", (text, spoken) => {
  expect(speakableText(text)).toBe(spoken);
});

test("a long text is read in parts of whole sentences", () => {
  expect(partsOfSpeech("One two. Three four. Five six seven eight nine ten.", 4)).toEqual([
    "One two. Three four. ",
    "Five six seven eight nine ten.",
  ]);
});
