/*
 * Checks that mending drops broken items, wraps a bare string in an array and leaves an absent
 * text absent, all by changing the document in place.
 */
import { expect, test } from "vitest";
import { mendLostTexts } from "./lost_texts.ts";

test.each<[string, unknown, unknown]>([
  ["an element without its text", ["a", { i: "m", b: true }, { i: "m", text: "b" }], ["a", { i: "m", text: "b" }]],
  ["nothing in place of an item", [null, undefined, 5, {}, "a"], ["a"]],
  ["a plain text", "a", ["a"]],
  ["no text at all", undefined, undefined],
])("a note can be shown whose text is %s", (_, key, expected) => {
  const document = { _id: "a", key };
  mendLostTexts(document);
  expect(document.key).toEqual(expected);
});

test("a sound text stays the same object", () => {
  const key = ["a", { i: "q", _id: "b" }];
  const document = { _id: "a", key };
  mendLostTexts(document);
  // `toEqual` would also pass for a copy, so `toBe` compares identity.
  expect(document.key).toBe(key);
});
