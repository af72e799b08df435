import { expect, test } from "vitest";
import type { SearchHit } from "#client/search/search_hits.ts";
import { withOfferBeforePartialHits } from "./offer_to_create.ts";

const found = [
  { type: "zib", text: "Biology of the cell", valueText: "", path: [] },
  { type: "zib", text: "Café", valueText: "a place", path: [{ text: "History of Vienna" }] },
] as unknown as SearchHit[];

test.for([
  ["History of biology", ["History of biology", "Biology of the cell", "Café"]],
  ["cell bio", ["Biology of the cell", "cell bio", "Café"]],
  ["vienna cafe", ["Café", "vienna cafe", "Biology of the cell"]],
] as const)("only notes with all the words of %s stand before the offer to make it", ([text, order]) => {
  const hits = withOfferBeforePartialHits([...found, { type: "newZib", text }]);
  expect(hits.map((hit) => hit.text)).toEqual(order);
});
