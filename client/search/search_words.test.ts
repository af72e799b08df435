import { expect, test } from "vitest";
import { indexWords, normalizeSearchQuery, queryWords, spaceSearchTokens } from "./search_words.ts";

/** As the index answers: every word of the query begins a word of the text. */
function finds(query: string, text: string): boolean {
  const listed = [...indexWords(text)];
  const asked = queryWords(query);
  return asked.length > 0 && asked.every((word) => listed.some((each) => each.startsWith(word)));
}

test.each([
  ["uberf", "Überfluss"],
  ["INSTALL", "install it"],
  ["学", "数学"],
  ["数学家", "他是数学家。"],
  ["c++", "modern C++"],
  ["🚀", "launch🚀day"],
  ["node.js", "Node.js streams"],
  ["js", "Node.js streams"],
  ["(", "about ~5"],
  ["hello, world", "Hello world"],
  ["cooperate", "co\u00adoperate"],
  ["ガス", "ガスの法則"],
  ["ｶﾞｽ", "ガスの法則"],
  ["strasse", "Straße"],
  ["o'brien", "O’Brien"],
  ["hardy-weinberg", "Hardy–Weinberg"],
  ["lodz", "Łódź"],
  ["co2", "less CO₂"],
  ["احمد", "أحمد"],
  ["soren", "Søren"],
  ["final", "ﬁnal"],
  ["كتب", "كَتَبَ"],
  ["שלום", "שָׁלוֹם"],
  ["الله", "بِسْمِ ٱللَّهِ ٱلرَّحْمَـٰنِ ٱلرَّحِيمِ"],
  ["الرحمن", "بِسْمِ ٱللَّهِ ٱلرَّحْمَـٰنِ ٱلرَّحِيمِ"],
])("%s finds %s", (query, text) => {
  expect(finds(query, text)).toBe(true);
  // The ranking compares in another form, and must not drop what the index has found.
  const [first] = queryWords(query);
  expect(normalizeSearchQuery(text)).toContain(spaceSearchTokens(first).replace(/\s+/g, " "));
});

test.each([
  ["家学", "数学家"],
  ["hoto", "photo"],
  ["\u00ad", "photo"],
  ["c++", "C sharp"],
])("%s does not find %s", (query, text) => {
  expect(finds(query, text)).toBe(false);
});
