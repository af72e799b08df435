/*
 * Checks `findShownPages` on four short pages: it must give one page index for each stretch, and
 * undefined until some page has been spoken of.
 */
import { expect, test } from "vitest";
import { findShownPages } from "./shown_pages.ts";

const pages = [
  "Biology 101: welcome",
  "Membranes: lipids, proteins, transport",
  "Mitochondria make energy from sugar",
  "The nucleus holds chromosomes",
];

// In the first lecture the best way passes page 2 during "and so on", which has none of its words,
// so 1 stays. In the second, "nucleus" earns page 3 only 1, less than the 2.5 that a jump costs.
test.each([
  {
    lecture: "from page to page",
    said: [
      "Good morning",
      "welcome to biology",
      "membranes are lipids",
      "and so on",
      "the nucleus holds all chromosomes",
    ],
    shown: [undefined, 0, 1, 1, 3],
  },
  {
    lecture: "that mentions a word of another page",
    said: ["membranes are lipids and proteins", "a bit like the nucleus", "proteins do transport"],
    shown: [1, 1, 1],
  },
  { lecture: "about something else", said: ["The French Revolution", "began in Paris"], shown: [undefined, undefined] },
])("pages are found in a lecture $lecture", ({ said, shown }) => {
  expect(findShownPages(said, pages)).toEqual(shown);
});

test("without pages nothing was shown", () => {
  expect(findShownPages(["Good morning"], [])).toEqual([undefined]);
});
