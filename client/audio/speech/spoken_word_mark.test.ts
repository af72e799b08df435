/*
 * Checks that what is said finds its place on the page, from `speechOf` through `matchUnits`.
 */
import { expect, test } from "vitest";
import { speechOf } from "./speakable_text.ts";
import { matchUnits } from "./spoken_word_mark.ts";

test("a formula is marked while it is said, also where the page shows more than is read", () => {
  const { said, units } = speechOf("The **area** is $\\pi r^2$ …  today");
  expect(said).toBe("The area is pi r squared … today");
  const onPage = "Circles New The area is \uFFFC [?] today".split(" ");
  const places = matchUnits(
    onPage,
    units.map(({ shown }) => shown),
  );
  // Goes from a spoken word to the last unit that begins at or before it: "squared" lies within
  // "pi r squared", so it leads to the formula.
  const markedAt = (word: string) => {
    const unit = units.findLastIndex(({ start }) => start <= said.indexOf(word));
    return onPage[places.get(unit) ?? -1];
  };
  expect(["area", "squared", "…", "today"].map(markedAt)).toEqual(["area", "\uFFFC", undefined, "today"]);
});
