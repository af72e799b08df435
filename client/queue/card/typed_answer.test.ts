/*
 * Tables of cases fix how a typed answer is judged at a given fuzziness, and which stretches tell
 * it apart from the correct one.
 */
import { expect, test } from "vitest";
import { compareAnswers, diffAnswers, type Fuzziness, type Verdict } from "./typed_answer.ts";

// Outer spaces are forgiven even under "none", but case is not. "fuzzy_match" also forgives case,
// accents and a final full stop. One letter off is a typo in "Pariss" but a mismatch in "DNA", and
// a lost minus or decimal point is a mismatch too.
test.each<[string, string, Fuzziness, Verdict]>([
  ["Paris", " Paris ", "none", "match"],
  ["paris", "Paris", "none", "mismatch"],
  ["paris", "Paris.", "fuzzy_match", "match"],
  ["uber das", "Über das", "fuzzy_match", "match"],
  ["mitochondira", "Mitochondria", "fuzzy_match", "match-typos"],
  ["Pariss", "Paris", "fuzzy_match", "match-typos"],
  ["meiosis", "mitosis", "fuzzy_match", "mismatch"],
  ["DNA", "RNA", "fuzzy_match", "mismatch"],
  ["-3", "3", "fuzzy_match", "mismatch"],
  ["1.5", "15", "fuzzy_match", "mismatch"],
  ["", "Paris", "fuzzy_match", "mismatch"],
])("typed %j for %j, %s: %s", (typed, correct, fuzziness, verdict) => {
  expect(compareAnswers(typed, correct, fuzziness)).toBe(verdict);
});

// A difference in case alone is not marked, and the correct spelling is the one shown.
test.each([
  ["the powerhouse", "The powerhouse", "The powerhouse"],
  ["mitochondira", "mitochondria", "mitochond-ir-+ri+a"],
  ["cat", "dog", "-cat-+dog+"],
  ["own DNA", "own DNA and ribosomes", "own DNA+ and ribosomes+"],
  ["", "Paris", "+Paris+"],
])("the difference of %j to %j", (typed, correct, expected) => {
  const signs = { extra: "-", missing: "+" };
  // Shared stretches stay bare, so "mitochond-ir-+ri+a" reads as "ir" too much and "ri" lacking.
  const text = diffAnswers(typed, correct).map(({ kind, text }) => (kind ? signs[kind] + text + signs[kind] : text));
  expect(text.join("")).toBe(expected);
});
