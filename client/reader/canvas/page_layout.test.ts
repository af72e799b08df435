/*
 * Checks the arithmetic of page layout with plain numbers: merging the pages of a file into the
 * user's list, finding pages by height, choosing the scale of a screenshot and cutting a clip to
 * its page.
 */
import { expect, test } from "vitest";
import { clampPageClip, mergeRenderedPagesIntoPagesInfo, pagesBetween, scaleOfScreenshot } from "./page_layout.ts";

test("pages of the file go where they belong, between those that the user has added", () => {
  const page = (pdfPageNumber: number, height = 800) => ({ pdfPageNumber, width: 600, height });
  const added = { background: "lines" };
  const merge = mergeRenderedPagesIntoPagesInfo;
  const file = [page(1), page(2), page(3)];
  expect(merge(undefined, file)).toEqual(file);
  // The file had one page before, so 2 and 3 are new. Page 1 takes its present height, 800 instead
  // of 700.
  expect(merge([page(1, 700), added], file, 1)).toEqual([page(1), added, page(2), page(3)]);
  expect(merge([added, page(3)], file, 0)).toEqual([added, page(1), page(2), page(3)]);
  // A shorter file has taken its place; there may be drawings on the page that it lacks.
  expect(merge([page(2), page(1), page(9)], file)).toEqual([page(2), page(1), page(9)]);
});

test("a page that was deleted stays away, also the last one, and in lists that don't tell how long the file was", () => {
  const page = (pdfPageNumber: number) => ({ pdfPageNumber, width: 600, height: 800 });
  const file = [page(1), page(2), page(3)];
  // Without a count, the highest stored number, 3, stands for the length of the file, so 2 counts
  // as deleted.
  expect(mergeRenderedPagesIntoPagesInfo([page(1), page(3)], file)).toEqual([page(1), page(3)]);
  // The list alone would suggest two pages. The count of 3 tells that page 3 was there and was
  // deleted.
  expect(mergeRenderedPagesIntoPagesInfo([page(1), page(2)], file, 3)).toEqual([page(1), page(2)]);
  expect(mergeRenderedPagesIntoPagesInfo([page(1)], [...file, page(4)], 3)).toEqual([page(1), page(4)]);
});

test("the pages between two heights are found, from whatever touches the upper one", () => {
  const pages = Array.from({ length: 500 }, (_, i) => [i + 1, { x: 0, y: i * 110, width: 80, height: 100 }] as const);
  expect(pagesBetween(pages, 0, 50)).toEqual([1]);
  // Page 2 reaches from 110 to 210 and so touches 205. Page 5 begins at exactly 440, which still
  // counts.
  expect(pagesBetween(pages, 205, 440)).toEqual([2, 3, 4, 5]);
  expect(pagesBetween(pages, 60_000, 61_000)).toEqual([]);
  expect(pagesBetween([], 0, 10)).toEqual([]);
});

test("a picture of a part is as large as it is useful, and as a canvas can be", () => {
  // Width, height and scale: the upper limit of 6, then 1200 / 300 = 4, then the lower limit, as
  // 1200 / 612 is just below 2, and last the longest side of a canvas.
  const cases: [number, number, number][] = [
    [10, 10, 6],
    [300, 200, 4],
    [612, 792, 2],
    [30_000, 300, 8192 / 30_000],
  ];
  for (const [width, height, scale] of cases) expect(scaleOfScreenshot({ width, height })).toBeCloseTo(scale, 1);
  const huge = scaleOfScreenshot({ width: 5000, height: 5000 });
  // Here the number of pixels is the limit. Sides are rounded up to whole pixels, and the product
  // must still fit after that.
  expect(Math.ceil(5000 * huge) ** 2).toBeLessThanOrEqual(16_777_216);
  const letter = { width: 612, height: 792 };
  expect(clampPageClip({ x: -10, y: 700, width: 50, height: 500 }, letter)).toEqual({
    x: 0,
    y: 700,
    width: 40,
    height: 92,
  });
  // Both edges are moved to 612, which leaves no width.
  expect(clampPageClip({ x: 700, y: 0, width: 50, height: 50 }, letter)).toBeNull();
});
