/*
 * Checks the pure functions behind the choice of decks and tags in a package: the order and
 * nesting of rows, what is chosen at first, and how cards are counted.
 */
import { expect, test } from "vitest";
import { countChosen, deckRows, decksChosenAtFirst } from "./package_choice.ts";

const deck = (name: string, cardCount = 1) => ({ id: name, name, cardCount });

// A colon marks a row without an id. "A" has no cards and "E" is not in the list at all, yet both
// get a row to hold the decks below.
test("decks stand below those that hold them, and empty ones only name what is below", () => {
  const decks = [deck("B"), deck("A b"), deck("A::C::D"), deck("A", 0), deck("A::C"), deck("E::F"), deck("A::C::A")];
  expect(deckRows(decks).map(({ id, name, depth }) => `${" ".repeat(depth)}${name}${id ? "" : ":"}`)).toEqual([
    "A:",
    " C",
    "  A",
    "  D",
    "A b",
    "B",
    "E:",
    " F",
  ]);
});

// The limit itself still counts as small: 7500 cards begin chosen, 7501 do not.
test("a large package begins with nothing chosen", () => {
  const summaryOf = (count: number) => ({ decks: [deck("a", count)] }) as Parameters<typeof decksChosenAtFirst>[0];
  expect([7500, 7501].map((count) => decksChosenAtFirst(summaryOf(count)).size)).toEqual([1, 0]);
});

test("a note counts when its deck and all of its tags are chosen", () => {
  const group = (deckId: string, tags: string[], cardCount: number) => ({ deckId, tags, cardCount, withHistory: 1 });
  const groups = [group("a", [], 1), group("a", ["x"], 2), group("a", ["x", "y"], 4), group("b", ["x"], 8)];
  const count = (decks: string[], tags: string[]) => countChosen(groups, new Set(decks), new Set(tags)).cards;
  // The empty string stands for notes without tags. First, 1 and 2 count but 4 lacks "y"; then 2,
  // 4 and 8 make 14, without the untagged note.
  expect([count(["a"], ["", "x"]), count(["a", "b"], ["x", "y"]), count(["b"], [""])]).toEqual([3, 14, 0]);
});
