/*
 * Checks the search order by distances 0, 1, 2, 3, 6 and 14, while "Tra" drops out.
 */
import { expect, test } from "vitest";
import { FuzzyMatcher } from "./use_fuzzy_search.ts";

test("the closer a text is to the query, the earlier it comes", () => {
  const best = ["Art", "Artist", "Modern art", "Départ", "A rat", "An old rabbit"];
  expect(new FuzzyMatcher(["Tra", ...best.toReversed()]).search("art")).toEqual(best);
});
