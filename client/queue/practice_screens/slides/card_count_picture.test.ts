/*
 * Checks the wrap-around of picture numbers: day 25 gives 2 among 23 dogs and 5 among 20 cats.
 */
import { expect, test, vi } from "vitest";
import { animalPictureAddress } from "./card_count_picture.tsx";

test.each([
  ["dogs", 22, "dogs/dog_22.gif"],
  ["dogs", 25, "dogs/dog_2.gif"],
  ["cats", 25, "cats/cat_5.gif"],
])("the picture of %s on day %i of a month", (kind, day, path) => {
  // Month 2 is March.
  vi.spyOn(Date, "now").mockReturnValue(new Date(2026, 2, day, 12).getTime());
  expect(animalPictureAddress(kind, "https://pictures.example")).toBe(`https://pictures.example/${path}`);
});
