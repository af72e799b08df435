/*
 * Checks how formatting and formulas turn into spoken words, and how long speech is cut into parts
 * that join back into the same text.
 */
import { expect, test } from "vitest";
import { partsOfSpeech, speakableText } from "./speakable_text.ts";

test.each([
  ["**Water** is `H2O`", "Water is H2O"],
  ["Then $a^2 + b^2 = c^2$ holds", "Then a squared + b squared equals c squared holds"],
  [String.raw`$$\frac{1}{\frac{x}{2}}$$`, "1 over x over 2"],
  [String.raw`$\alpha \leq \sqrt{x_1}$`, "alpha at most square root of x 1"],
  ["It costs 5$ or 6$", "It costs 5$ or 6$"],
  ["# *Rows* of __a__ text\n> quote", "Rows of a text quote"],
  ["> 5 in F# is 2*3, not snake_case", "> 5 in F# is 2*3, not snake_case"],
  ["1,000,000+ cells, not 21,000,000 or 1,000,000.50", "one million plus cells, not 21,000,000 or 1,000,000.50"],
])("%s is read as %s", (text, spoken) => {
  expect(speakableText(text)).toBe(spoken);
});

test("a long text is read in parts of whole sentences", () => {
  // With at most 4 words a part, the first two sentences fill one exactly. The third has 3 words,
  // and 4 + 3 is over the limit.
  expect(partsOfSpeech("One two. Three four. Five six seven.", 4)).toEqual([
    "One two. Three four. ",
    "Five six seven.",
  ]);
});

test.each([
  ["a table", "hablar hablo hablas habla ".repeat(300)],
  ["Chinese", `${"细胞有膜".repeat(900)}。`],
  ["letters outside the basic plane", "𠮷".repeat(4000)],
])("nothing of one long sentence is left out: %s", (_, text) => {
  const parts = partsOfSpeech(text);
  expect(parts.join("")).toBe(text);
  expect(Math.max(...parts.map((part) => part.length))).toBeLessThanOrEqual(1500);
  // `encodeURIComponent` throws on half a surrogate pair, so this fails if a cut falls inside a
  // letter that takes two code units.
  for (const part of parts) expect(() => encodeURIComponent(part)).not.toThrow();
});
