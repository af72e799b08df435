/*
 * Pins down how a figure is picked by page or by caption words, which lines count as captions, and
 * how a page without one is described. The functions take plain strings and arrays, so the cases
 * need no set-up.
 */
import { expect, test } from "vitest";
import {
  captionStems,
  describePageFigure,
  extractCaptionLines,
  figuresOfPages,
  findFigureForPage,
} from "./pdf_figures.ts";

const krebs = "Figure 3: Krebs cycle enzymes";
test("a figure is found by its page, or by what its caption is about", () => {
  expect([...captionStems(krebs)]).toEqual(["krebs", "cycle", "enzym"]);
  const figures = [
    { page: 2, figure: "The cell cycle" },
    { page: 5, figure: "Enzyme of the Krebs steps" },
    { page: 9, figure: "Krebs and his enzymes" },
  ];
  expect(findFigureForPage(figures, krebs, 2)?.page).toBe(2);
  // Pages 5 and 9 both share two stems with the caption, so distance decides: 3 against 1 from
  // page 8. With page 4 preferred it is 1 against 5, and page 5 wins.
  expect(findFigureForPage(figures, krebs, 8)?.page).toBe(9);
  expect(findFigureForPage(figures, krebs, 8, [4])?.page).toBe(5);
  expect(findFigureForPage(figures, "Cycle paths", 8)).toBeUndefined();
  expect(findFigureForPage(figures, "cycles")?.page).toBe(2);
  expect(findFigureForPage(figures, "Figure 3")).toBeUndefined();
});

test("captions begin with a word for figure and a number", () => {
  const lines = ["Fig. 2 The cell", "  ABBILDUNG 4", "Figure IV", "fig3", "Figures show", "Figurative words"];
  expect(extractCaptionLines(lines.join("\n"))).toEqual(["Fig. 2 The cell", "ABBILDUNG 4", "Figure IV", "fig3"]);
});

// In one line the texts have 119 and 899 characters, on either side of the limit of 400.
test.each([
  ["a ".repeat(60), undefined, /^\(mostly a picture; its text: a a /],
  ["a ".repeat(450), undefined, undefined],
  ["a ".repeat(450), true, /^\(has a picture; its text begins: a a /],
  ["a", false, undefined],
  ["", undefined, /^\(a picture without text; the page before begins: Cells\)$/],
])("a page without a caption is described by its text", (text, hasPicture, described) => {
  const description = describePageFigure(text, { hasPicture, previousText: "Cells" });
  if (described) expect(description).toMatch(described);
  else expect(description).toBeUndefined();
});

test("pages of a PDF are told apart by their headings", () => {
  // Page 1 has 499 characters and no caption, too many to pass for a picture.
  const text = `PAGE 1:\n${"word ".repeat(100)}\nPAGE 2:\nFig. 1 The cell\n`;
  expect(figuresOfPages(text)).toEqual([{ page: 2, figure: "Fig. 1 The cell" }]);
});
