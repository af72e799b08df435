/*
 * Checks that cells and items stay separate words, that entities become signs again, and that
 * addresses shrink to their host while formulas keep dollar signs.
 */
import { expect, test } from "vitest";
import { spokenTextOf } from "./spoken_text.tsx";

test.each([
  ["See [NASA](https://nasa.gov/moon) & **more**.", "See NASA & more."],
  ["| Organ | Task |\n| --- | --- |\n| Heart | pumps |", "Organ Task Heart pumps"],
  ["- One\n- Two\n\n1 < 2, from https://www.nasa.gov/moon?x=1", "One Two 1 < 2, from nasa.gov"],
  [String.raw`So \(a_1*b\) and $x*y$ cost \$5.`, "So $a_1*b$ and $x*y$ cost $5."],
])("%j is spoken as %j", (markdown, spoken) => {
  expect(spokenTextOf(markdown)).toBe(spoken);
});
