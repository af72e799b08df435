/*
 * Checks how clozes in a formula are rendered, how the next cloze id is chosen and which signs are
 * taken off a typed formula. Inputs go straight into one function each, so no case depends on
 * another.
 */
import { expect, test } from "vitest";
import { nextLatexClozeId, readSource, renderLatexClozes } from "./latex_clozes.ts";

// The ids are those of the source, not of what is shown: with c1 hidden, "one in another" still
// lists c2. Without `clozeIdToTest` nothing is hidden, and grey then marks a cloze that is
// switched off.
test.each([
  ["no card", "a{{c1::x}}b", {}, "a\\blue{x}b", ["c1"]],
  ["asked for", "a{{c1::x}}b", { clozeIdToTest: "c1" }, "a\\blue{[...]}b", ["c1"]],
  ["with a hint", "{{c1::x::h}}", { clozeIdToTest: "c1" }, "\\blue{[\\text{h}]}", ["c1"]],
  ["answered", "{{c1::x::h}}", { clozeIdToTest: "c1", revealTestedZib: true }, "\\blue{x}", ["c1"]],
  ["others", "{{c1::x}}{{c2::y}}", { clozeIdToTest: "c1" }, "\\blue{[...]}\\gray{y}", ["c1", "c2"]],
  [
    "all hidden",
    "{{c1::x}}{{c2::y}}",
    { clozeIdToTest: "c1", hideAllClozes: true },
    "\\blue{[...]}\\gray{[...]}",
    ["c1", "c2"],
  ],
  [
    "switched off",
    "{{c1::x}}{{c2::y}}",
    { isClozeDisabled: (id: string) => id === "c1" },
    "\\gray{x}\\blue{y}",
    ["c1", "c2"],
  ],
  ["braces of its own", "{{c1::\\frac{a}{b}}}+{{c2::\\{{x}}}", {}, "\\blue{\\frac{a}{b}}+\\blue{\\{{x}}", ["c1", "c2"]],
  ["never closed", "{{c1::x", {}, "{{c1::x", []],
  ["one in another", "{{c1::x^{{c2::2}}}}", { clozeIdToTest: "c1" }, "\\blue{[...]}", ["c1", "c2"]],
  [
    "asked for in a hidden one",
    "{{c1::x^{{c2::2}}}}",
    { clozeIdToTest: "c2", hideAllClozes: true },
    "\\gray{x^\\blue{[...]}}",
    ["c1", "c2"],
  ],
  [
    "a hint with signs of formulas",
    "{{c1::x::5% of a_1}}",
    { clozeIdToTest: "c1" },
    "\\blue{[\\text{5\\% of a\\_1}]}",
    ["c1"],
  ],
])("clozes in a formula: %s", (_, source, options, text, clozeIds) => {
  expect(renderLatexClozes(source, options)).toEqual({ text, clozeIds });
});

// The highest number counts, so the gap at c2 stays free and c3 leads to c4. "other" has no number
// and is skipped. Joining with nothing used still gives c1.
test.each([
  [[], false, "c1"],
  [[], true, "c1"],
  [["c1", "c3", "other"], false, "c4"],
  [["c1", "c3"], true, "c3"],
])("after %j the next cloze (joining: %s) is %s", (used, joins, next) => {
  expect(nextLatexClozeId(used, joins)).toBe(next);
});

// "x^2$" and "x^2$$" have closing signs alone, which a separate pattern removes.
test.each(["x^2", "x^2$$", "x^2$", "$$x^2$$", " $x^2$ ", "\\(x^2\\)", "\\[\nx^2\n\\]"])(
  "“%s” is a formula without its signs",
  (typed) => {
    expect(readSource(typed).text).toBe("x^2");
  },
);

test("a price in a formula ends before the signs that close it", () => {
  // The first dollar sign follows a backslash and so belongs to the price; only the last two are
  // cut.
  expect(readSource("5\\$$$").text).toBe("5\\$");
});
