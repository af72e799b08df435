/*
 * Checks when `fieldsOfCard` gives a question its `about` label, with three structure items of one
 * field each.
 */
import { expect, test } from "vitest";
import { fieldsOfCard } from "./card_fields.ts";

const item = (name: string, question: string, answer: string) => ({
  name,
  details: "",
  fields: [{ id: name, question, answer }],
});

test("A question says of which thing it is, unless its own words or the answer would", () => {
  const items = [
    item("Left ventricle", "Where does it pump to?", "Into the body"),
    item("Right ventricle", "Where does the right ventricle pump to?", "Into the lungs"),
    item("Valves", "What keeps the blood from flowing back?", "The valves"),
  ];
  const aboutOf = (asked: typeof items) => fieldsOfCard({ structure: { items: asked } }).map(({ about }) => about);
  expect(aboutOf(items)).toEqual(["Left ventricle", undefined, undefined]);
  // With one item left there is nothing to tell it apart from, so even the first question goes
  // without a label.
  expect(aboutOf(items.slice(0, 1))).toEqual([undefined]);
});
