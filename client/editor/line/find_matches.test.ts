/*
 * Runs findMatches on tables of a text, a query and the pieces expected back, first for finding
 * and then for replacing. The first table expects case, accents and printed quotes to be ignored;
 * the second is stricter about what may count as a match.
 */
import { expect, test } from "vitest";
import { findMatches } from "./find_matches.ts";

// In "aaa", "aa" is found once, since the search goes on at the end of a match. Of 1500 hits, 1000
// come back.
test.each([
  ["abab", "ab", ["ab", "ab"]],
  ["aaa", "aa", ["aa"]],
  ["한국어 test", "test", ["test"]],
  ["cafe\u0301 test", "TEST ", ["test"]],
  ["Ångström", "angst", ["Ångst"]],
  ["of O’Brien", "o'b", ["O’B"]],
  ["שָׁלוֹם", "שלום", ["שָׁלוֹם"]],
  ["x".repeat(1500), "x", Array(1000).fill("x")],
  ["abc", " ", []],
  ["CO₂ or ＣＯ２", "co2", ["CO₂", "ＣＯ２"]],
  ["ΚΟΣΜΟΣ", "κόσμος", ["ΚΟΣΜΟΣ"]],
  ["أحمد", "احمد", ["أحمد"]],
  ["ٱلرَّحْمَـٰنِ ٱلرَّحِيمِ", "الرحمن", ["ٱلرَّحْمَـٰنِ"]],
  ["10\u00a0km of hy\u00adphens", "10 km", ["10\u00a0km"]],
  ["10\u00a0km of hy\u00adphens", "hyphens", ["hy\u00adphens"]],
  ["the „Closing“", '"closing"', ["„Closing“"]],
])("in %j the words %j", (text, query, found) => {
  expect(findMatches(text, query).map(({ from, to }) => text.slice(from, to))).toEqual(found);
});

test.each([
  ["When he saw the man, he left there.", " he ", [" he ", " he "]],
  ["a well-known - and co-author", " - ", [" - "]],
  ["E-Mail, 2026-05-03 – 04", "–", ["–"]],
  ["Hand und Ära", "ä", ["Ä"]],
  ["of O’Brien", "o'b", ["O’B"]],
  ["'ka kʼa ‘go’", "'", ["'"]],
  ["1914–18, 1914-18", "1914-18", ["1914–18", "1914-18"]],
  ["CO₂ 2", "2", ["2"]],
  ['„Closing“ and "opening"', '"', ['"', '"']],
  ["Straße", "s", ["S"]],
  ["Mara ran a marathon with O’Brien", "Mara", ["Mara"]],
  ["das ist schon schön", "schon", ["schon"]],
  ["lata, łata", "lata", ["lata"]],
  ["/kæt/ or /kaet/", "ae", ["ae"]],
  ["l’été", "l'été", ["l’été"]],
  ["cafe\u0301, café, cafe", "cafe", ["cafe"]],
  ["İstanbul", "istanbul", ["İstanbul"]],
  ["un cœur", "coeur", ["cœur"]],
  ["שָׁלוֹם", "שלום", ["שָׁלוֹם"]],
  ["Mara ran a marathon with O’Brien", "O'B", ["O’B"]],
])("in %j, %j is replaced only where it stands", (text, query, found) => {
  // Blanks now count, and a capital in the query makes case matter: "Mara" leaves "marathon"
  // alone.
  const matches = findMatches(text, query, { isForReplacing: true });
  expect(matches.map(({ from, to }) => text.slice(from, to))).toEqual(found);
});
