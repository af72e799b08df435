/*
 * Pins exact results of the filter, the word scan and the search for names, so that a change in
 * hashing or in places shows at once.
 */
import { expect, test } from "vitest";
import { BloomFilter, hash } from "./bloom_filter.ts";
import { firstMentions, scanWordsForConcepts } from "./concept_words.ts";
import { findWordMatches } from "./term_places.ts";

test("names get the bits that the site has written for them", () => {
  // The two seeds are those `bitsOf` uses for its start and its step.
  expect([hash("abc", 0), hash("abc", 0x9e3779b9)]).toEqual([0x1a47e90b, 0x9bb50634]);
  const filter = BloomFilter.createEmpty({ bitCount: 8192, hashCount: 4 });
  filter.add("abc");
  const bits = [...filter.bytes].flatMap((byte, i) =>
    [...Array(8).keys()].filter((bit) => byte & (1 << bit)).map((bit) => i * 8 + bit),
  );
  // 8192 keeps the low 13 bits: the start gives 2315, and the step, made odd, gives 1589. With i *
  // i added, the second bit is 2315 + 1589 + 1 = 3905, the third 2315 + 3178 + 4 = 5497.
  expect(bits).toEqual([2315, 3905, 5497, 7091]);
  expect([filter.has("abc"), filter.has("abd")]).toEqual([true, false]);
});

test.each([
  ["Cell biology, cell (mitosis).", ["Cell", "biology", "cell"]],
  ["glucose→pyruvate\ncafé's DNA", ["glucose", "pyruvate", "DNA"]],
])("known words in “%s”", (text, words) => {
  // Signs are cut off only behind a word, so "(mitosis" keeps its bracket and is not found.
  const known = ["cell", "biology", "glucose", "pyruvate", "dna", "mitosis"];
  const found = scanWordsForConcepts(text, (word) => known.includes(word.toLowerCase()));
  expect(found.map(({ start, end }) => text.slice(start, end))).toEqual(words);
});

test("of terms that overlap the longer one is underlined, and each where it comes first", () => {
  const text = "the cell cycle and the cell";
  const term = (name: string, start = text.indexOf(name)) => ({ text: name, start, end: start + name.length });
  // "Cell" at 23 counts as a repeat of "cell" at 4.
  const found = [term("cell cycle"), term("cell"), term("cycle"), term("Cell", 23)];
  expect(firstMentions(text, found)).toEqual([term("cell cycle")]);
});

test.each([
  ["the cell cycle, cellular", "cell", ["cell"]],
  ["한국어 ATP 에너지", "atp", ["ATP"]],
  ["Cafe\u0301 and Café", "cafe", ["Cafe\u0301", "Café"]],
  ["C and C++", "c++", ["C++"]],
  ["α-helixes", "α-helix", ["α-helix"]],
  ["İstanbul ATP", "atp", ["ATP"]],
])("in “%s” the name “%s” stands at its real places", (text, name, found) => {
  // Slicing the text itself shows that places found in the folded text lead back to it.
  expect(findWordMatches(text, name).map(({ start, end }) => text.slice(start, end))).toEqual(found);
});
