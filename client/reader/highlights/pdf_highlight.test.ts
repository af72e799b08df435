/*
 * Takes rectangles from the workspace into page units and back, and compares the results with
 * numbers that can be worked out by hand. The pages are stacked as in the reader, so page 4 begins
 * at 802, ten units below the end of page 3.
 */
import { expect, test } from "vitest";
import { positionOfTextRects, scaledRectToWorkspace, workspaceRectToScaled } from "./pdf_highlight.ts";

const pages = new Map([
  [3, { x: 0, y: 0, width: 612, height: 792 }],
  [4, { x: 0, y: 802, width: 612, height: 792 }],
]);

test("a highlight covers the same words on a page of any size", () => {
  // Stored as x1 61.2, y1 79.2, x2 183.6 and y2 87.12 on a page of 612 by 792.
  const position = positionOfTextRects([{ left: 61.2, top: 79.2, width: 122.4, height: 7.92 }], pages)!;
  const larger = { x: 100, y: 50, width: 1224, height: 1584 };
  // This page is twice as large, so left becomes 100 + 61.2 * 2 = 222.4, and width 244.8.
  const rect = scaledRectToWorkspace(position.rects[0]!, larger);
  expect(Object.values(rect).map(Math.round)).toEqual([222, 208, 245, 16]);
});

test("over two pages each line lies on its own, and the frame on the first", () => {
  const lines = [
    { left: 10, top: 700, width: 100, height: 10 },
    { left: 10, top: 720, width: 50, height: 10 },
    { left: 10, top: 812, width: 80, height: 10 },
    { left: 10, top: 5000, width: 80, height: 10 },
  ];
  const { rects, boundingRect, pageNumber } = positionOfTextRects(lines, pages)!;
  // 812 - 802 gives 10 on page 4. The line at 5000 lies on no page and is left out.
  expect(rects.map((rect) => [rect.pageNumber, rect.y1])).toEqual([
    [3, 700],
    [3, 720],
    [4, 10],
  ]);
  expect({ pageNumber, ...boundingRect }).toMatchObject({ pageNumber: 3, y1: 700, y2: 730, x2: 110 });
  expect(positionOfTextRects(lines.slice(3), pages)).toBeUndefined();
});

test("an area is stored in points of the page", () => {
  const page = { x: 10, y: 20, width: 100, height: 200 };
  const rect = { left: 60, top: 120, width: 25, height: 50 };
  // One unit across is 600 / 100 = 6 points, and one down is 4, so left becomes (60 - 10) * 6 =
  // 300.
  const stored = workspaceRectToScaled(rect, page, 2, { width: 600, height: 800 });
  expect(stored).toEqual({ x1: 300, y1: 400, x2: 450, y2: 600, width: 600, height: 800, pageNumber: 2 });
  expect(scaledRectToWorkspace(stored, page)).toEqual(rect);
});
