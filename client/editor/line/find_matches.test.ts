import { expect, test } from "vitest";
import { findMatches } from "./find_matches.ts";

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
])("in %j the words %j", (text, query, found) => {
  expect(findMatches(text, query).map(({ from, to }) => text.slice(from, to))).toEqual(found);
});
