/*
 * Pins down how forgiving the grading of typed answers is, from a single pair of texts up to a
 * list of answers. The first table runs compareAnswers, the second shows how diffAnswers marks the
 * differences for reading, and the last tests go through gradeTypedAnswer, which matches several
 * answers and reports when an AI was needed. Many rows come in near pairs, one that passes and one
 * that must not, so loosening a rule for the one tends to break the other.
 */
import { expect, test, vi } from "vitest";
import * as language from "#client/runtime/translate.ts";
import type { Fuzziness } from "../../queue_settings.ts";
import { compareAnswers, diffAnswers, type Verdict } from "./answer_comparison.ts";
import { gradeTypedAnswer } from "./typed_answer.ts";

// Each row is typed, correct, fuzziness, verdict. "mitochondira" passes as a slip because two
// neighbours changed places, while "mitochomdria" has another letter at the same length and fails.
// "Pariss" is one letter longer at an edit distance of one, so it passes; "hypotension" is one
// letter shorter than "hypertension" but two edits away, so it fails. "PH" for "pH" matches since
// the first capital is ignored there, but "Bxc3" for "bxc3" is marked, because letters followed by
// a digit are compared from the first one.
test.each<[string, string, Fuzziness, Verdict]>([
  ["Paris", " Paris ", "none", "match"],
  ["paris", "Paris", "none", "mismatch"],
  ["k\u00e0", "ka\u0300", "none", "match"],
  ["paris", "Paris.", "fuzzy_match", "match"],
  ["uber das", "Über das", "fuzzy_match", "match-typos"],
  ["mitochondira", "Mitochondria", "fuzzy_match", "match-typos"],
  ["Pariss", "Paris", "fuzzy_match", "match-typos"],
  ["meiosis", "mitosis", "fuzzy_match", "mismatch"],
  ["DNA", "RNA", "fuzzy_match", "mismatch"],
  ["-3", "3", "fuzzy_match", "mismatch"],
  ["1.5", "15", "fuzzy_match", "mismatch"],
  ["3+4=7", "3 + 4 = 7", "fuzzy_match", "match"],
  ["5m/s", "5 m/s", "fuzzy_match", "match"],
  ["1 5", "15", "fuzzy_match", "mismatch"],
  ["1000", "1,000", "fuzzy_match", "match"],
  ["12500 km", "12 500 km", "fuzzy_match", "match"],
  ["3142", "3.142", "fuzzy_match", "mismatch"],
  ["1,5", "15", "fuzzy_match", "mismatch"],
  ["überfluss", "Überfluß", "fuzzy_match", "match"],
  ["1914-1918", "1914–1918", "fuzzy_match", "match"],
  ["in 1788", "in 1789", "fuzzy_match", "mismatch"],
  ["", "∞", "fuzzy_match", "mismatch"],
  ["hypotension", "hypertension", "fuzzy_match", "mismatch"],
  ["abduction", "adduction", "fuzzy_match", "mismatch"],
  ["sulfite", "sulfate", "fuzzy_match", "mismatch"],
  ["the heart rate increases", "the heart rate decreases", "fuzzy_match", "mismatch"],
  ["is reversible", "is not reversible", "fuzzy_match", "mismatch"],
  ["die Schreibtisch", "der Schreibtisch", "fuzzy_match", "mismatch"],
  ["mitochomdria", "mitochondria", "fuzzy_match", "mismatch"],
  ["recieve", "receive", "fuzzy_match", "match-typos"],
  ["100000", "1000000", "fuzzy_match", "mismatch"],
  ["さる", "ざる", "fuzzy_match", "mismatch"],
  ["की", "का", "fuzzy_match", "mismatch"],
  ["ผู้ป่วยมีไข้สูงและหายใจได้เอง", "ผู้ป่วยมีไข้สูงและหายใจไม่ได้เอง", "fuzzy_match", "mismatch"],
  ["мои", "мой", "fuzzy_match", "mismatch"],
  ["елка", "ёлка", "fuzzy_match", "match"],
  ["молоко", "молоко́", "fuzzy_match", "match"],
  ["שלום", "שָׁלוֹם", "fuzzy_match", "match"],
  ["zolw", "żółw", "fuzzy_match", "match-typos"],
  ["ποτέ", "πότε", "fuzzy_match", "match-typos"],
  ["dɔ́", "dɔ̀", "fuzzy_match", "match-typos"],
  ["１２月", "12月", "fuzzy_match", "match"],
  ["CO2", "CO₂", "fuzzy_match", "match"],
  ["5 ug", "5 µg", "fuzzy_match", "match"],
  ["pi r^2", "πr²", "fuzzy_match", "match"],
  ["ureter -> bladder", "Ureter → bladder", "fuzzy_match", "match"],
  ["p => q", "p ⇒ q", "fuzzy_match", "match"],
  ["A ∪ B", "A ∩ B", "fuzzy_match", "mismatch"],
  ["a||b", "a && b", "fuzzy_match", "mismatch"],
  ["a && b", "a ∧ b", "fuzzy_match", "match"],
  ["distance / time", "distance ÷ time", "fuzzy_match", "match"],
  ["m^2", "m²", "fuzzy_match", "match"],
  ["-3", "−3", "fuzzy_match", "match"],
  ["3", "−3", "fuzzy_match", "mismatch"],
  ["10^3", "10³", "fuzzy_match", "match"],
  ["103", "10³", "fuzzy_match", "mismatch"],
  ["SO4^2-", "SO₄²⁻", "fuzzy_match", "match"],
  ["5 x 10^-3", "5 × 10⁻³", "fuzzy_match", "match"],
  ["5x10^-3", "5 × 10⁻³", "fuzzy_match", "match"],
  ["3x^2", "3x²", "fuzzy_match", "match"],
  ["2^(n-1)", "2ⁿ⁻¹", "fuzzy_match", "match"],
  ["2x", "2ˣ", "fuzzy_match", "mismatch"],
  ["1 1/2", "1½", "fuzzy_match", "match"],
  ["11/2", "1½", "fuzzy_match", "mismatch"],
  ["x = 0", "x ≠ 0", "fuzzy_match", "mismatch"],
  ["p < .05", "p < 0.05", "fuzzy_match", "match"],
  ["15 million", "$15 million", "fuzzy_match", "match"],
  ["T cell", "T-cell", "fuzzy_match", "match"],
  ["covid 19", "COVID-19", "fuzzy_match", "match"],
  ["itis", "-itis", "fuzzy_match", "match"],
  ["sin x", "-sin x", "fuzzy_match", "mismatch"],
  ["ab", "a-b", "fuzzy_match", "mismatch"],
  ["mangé", "a mangé", "fuzzy_match", "match-typos"],
  ["der Wand", "an der Wand", "fuzzy_match", "match-typos"],
  ["an apple", "“a apple”", "fuzzy_match", "match-typos"],
  ["nucleus", "The nucleus", "fuzzy_match", "match"],
  ["IV", "iv", "fuzzy_match", "match-typos"],
  ["VIII", "viii", "fuzzy_match", "match-typos"],
  ["Dm7", "DM7", "fuzzy_match", "match-typos"],
  ["dm7", "DM7", "fuzzy_match", "match"],
  ["Bxc3", "bxc3", "fuzzy_match", "match-typos"],
  ["Re8", "Re8+", "fuzzy_match", "mismatch"],
  ["h2o", "H₂O", "fuzzy_match", "match"],
  ["PH", "pH", "fuzzy_match", "match"],
  ["Atp", "ATP (adenosine triphosphate)", "fuzzy_match", "match"],
  ["קָטַל", "קִטֵּל", "fuzzy_match", "match-typos"],
  ["בראשית", "בְּרֵאשִׁית", "fuzzy_match", "match"],
  ["paris", "Paris", "ai", "mismatch"],
  ["", "Paris", "fuzzy_match", "mismatch"],
])("typed %j for %j, %s: %s", (typed, correct, fuzziness, verdict) => {
  expect(compareAnswers(typed, correct, fuzziness)).toBe(verdict);
});

// In the table above, 3142 doesn't match 3.142. Here the region makes the point a separator, so
// the same kind of pair matches.
test("a point separates thousands where the region writes so", () => {
  // Holds for one call. After that the real function answers again, so the other tests keep their
  // own locale.
  vi.spyOn(language, "getInterfaceLocale").mockReturnValueOnce("de-DE");
  expect(compareAnswers("20000", "20.000", "fuzzy_match")).toBe("match");
});

// "blue" and "white" share just an "e", which is under three letters and under half of the word,
// so both are shown whole. "ca" is short too, but more than half of "car", so it stays. In
// "mitochondira" a single letter agrees between two differences and is drawn into both, which
// gives "ir" and "ri"; the last "a" has nothing after it and stands alone. Where capitals don't
// matter, the agreeing text has those of the card, as in "The powerhouse".
test.each([
  ["the powerhouse", "The powerhouse", "The powerhouse"],
  ["mitochondira", "mitochondria", "mitochond-ir-+ri+a"],
  ["cat", "dog", "-cat-+dog+"],
  ["blue", "white", "-blue-+white+"],
  ["dɔ́zɛn", "dɔ̀zɛn", "d-ɔ́-+ɔ̀+zɛn"],
  ["cat", "car", "ca-t-+r+"],
  ["own DNA", "own DNA and ribosomes", "own DNA+ and ribosomes+"],
  ["", "Paris", "+Paris+"],
  ["Bxc3", "bxc3", "-B-+b+xc3"],
  ["1 mΩ", "1 MΩ", "1 -m-+M+Ω"],
  ["mangé", "a mangé", "+a +mangé"],
])("the difference of %j to %j", (typed, correct, expected) => {
  // Puts the parts into one readable string: "ca-t-+r+" means that "ca" agrees, "t" is too much
  // and "r" is missing.
  const signs = { extra: "-", missing: "+" };
  const text = diffAnswers(typed, correct).map(({ kind, text }) => (kind ? signs[kind] + text + signs[kind] : text));
  expect(text.join("")).toBe(expected);
});

// The lines come in the order of the correct answers, not of the typed ones. "vacuol" was typed
// first but lands on the third line. The second "nucleus" finds its answer taken and doesn't get
// another, and "wall" is left for "ribosome". Four were typed, yet there are three lines, one for
// each correct answer.
test("of several answers each may be typed in any place, and counts once", () => {
  const { lines } = gradeTypedAnswer(
    ["vacuol", "wall", "nucleus", "nucleus"],
    ["nucleus", "ribosome", "vacuole"],
    "fuzzy_match",
  );
  expect(lines.map(({ typed, verdict }) => `${typed} ${verdict}`)).toEqual([
    "nucleus match",
    "wall mismatch",
    "vacuol match-typos",
  ]);
});

// With "ai", compareAnswers calls "paris" a mismatch, as the table shows, and still the flag stays
// false for it: a small slip needs no AI. An empty answer needs none either. "the capital" is the
// one that a plain comparison can't settle.
test("an AI is missed only for what was typed and differs by more than small slips", () => {
  const isMissed = (typed: string) => gradeTypedAnswer([typed], ["Paris"], "ai").aiGradeUnavailable;
  expect(["Paris", "", "paris", "the capital"].map(isMissed)).toEqual([false, false, false, true]);
});
