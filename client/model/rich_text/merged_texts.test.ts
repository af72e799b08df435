/*
 * Runs a base text and two edited versions of it through `mergeTexts`, then single offsets through
 * `followChange`. Some cases swap the two versions, to show that the outcome doesn't depend on
 * which side made which change.
 */
import { expect, test } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import { followChange, mergeTexts } from "./merged_texts.ts";

const bold = (text: string) => ({ i: "m" as const, text, b: true as const });
const italic = (text: string) => ({ i: "m" as const, text, l: true as const });
const boldItalic = (text: string) => ({ ...bold(text), ...italic(text) });

// In the case of one changed word, "the cow" differs from "the cat" at 5 to 7 and "the dog" at 4
// to 7. These overlap, so the stretch from 4 to 7 is written twice, first as theirs, then as mine:
// "cow" and "dog".
test.each<[string, RichText, RichText, RichText, RichText]>([
  ["at its two ends", ["cat"], ["a cat"], ["cat sat"], ["a cat sat"]],
  ["the other way round", ["cat"], ["cat sat"], ["a cat"], ["a cat sat"]],
  ["at the same place", ["see "], ["see me"], ["see you "], ["see you me"]],
  ["one takes away what the other has not touched", ["a b c"], ["a c"], ["a b c d"], ["a c d"]],
  ["one at two places, the other between them", ["a cat"], ["a red cat"], ["so a cat sat"], ["so a red cat sat"]],
  ["the other way round", ["a cat"], ["so a cat sat"], ["a red cat"], ["so a red cat sat"]],
  ["both change one word", ["the cat"], ["the dog"], ["the cow"], ["the cowdog"]],
  [
    "beside marked words",
    ["a ", bold("b"), " c"],
    ["a ", bold("b"), " c!"],
    ["so a ", bold("b"), " c"],
    ["so a ", bold("b"), " c!"],
  ],
  ["both mark the same words", ["a cat"], [italic("a cat")], ["a ", bold("cat")], [italic("a "), boldItalic("cat")]],
  ["one marks what the other writes in", ["a cat"], [bold("a cat")], ["a red cat"], [bold("a red cat")]],
  ["the other way round", ["a cat sat"], ["a cat sat!"], [bold("a"), " cat sat"], [bold("a"), " cat sat!"]],
  ["one clears a mark", [bold("cat")], ["cat"], [bold("cat sat")], ["cat", bold(" sat")]],
  ["only here", ["a"], ["ab"], ["a"], ["ab"]],
])("two windows write in one text: %s", (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toEqual(merged);
});

// Typing right at the caret leaves it in front of the new words (3 stays 3), while typing before
// it pushes it along (2 becomes 4).
test.each([
  ["cat", "a cat", 2, 4],
  ["cat", "cat sat", 2, 2],
  ["cat", "cat sat", 3, 3],
  ["a cat", "cat", 5, 3],
])("in %j that becomes %j the caret goes from %i to %i", (before, after, offset, place) => {
  expect(followChange([before], [after], offset)).toBe(place);
});
