import { expect, test } from "vitest";
import type { SearchQuery } from "#client/records/search_query.ts";
import { asksForDisabledCards, getDefaultCardTableFilter, queryOfFilter } from "./card_filter.ts";
import { rankOf } from "./card_list.ts";

const isOn: SearchQuery = {
  exp: "GetCardInfo",
  cardField: "IsEnabled",
  exp1: { exp: "Expression", refType: "Checkbox", value: "checked" },
};

test("the fields of the filter become one query, and none where the graph can answer alone", () => {
  const filter = getDefaultCardTableFilter();
  const blank: SearchQuery = { exp: "And", exps: [{ exp: "Expression", refType: "Text", text: "" }] };
  expect(queryOfFilter({ ...filter, documents: ["a"], quickFilter: "due", search: " ", query: blank })).toBeUndefined();
  expect(queryOfFilter({ ...filter, search: " cell ", tags: ["t"], query: isOn, quickFilter: "struggling" })).toEqual({
    exp: "And",
    exps: [
      { exp: "Expression", refType: "Tag", zibId: "t" },
      { exp: "Expression", refType: "Text", text: "cell", matcherType: "contains" },
      isOn,
      expect.objectContaining({ cardField: "IsLeech" }),
    ],
  });
  expect(asksForDisabledCards({ exp: "Or", exps: [{ exp: "Not", exp1: isOn }] })).toBe(true);
  expect(asksForDisabledCards(blank)).toBe(false);
});

test("values are ranked by size and by the alphabet", () => {
  expect([...rankOf(new Set([10, 9, 100])).keys()]).toEqual([9, 10, 100]);
  expect([...rankOf(new Set(["zebra", "", "Äpfel", "Question 10", "Question 9"])).keys()]).toEqual([
    "Äpfel",
    "Question 9",
    "Question 10",
    "zebra",
  ]);
});
