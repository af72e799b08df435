/*
 * Checks that covers written as cloze text and covers drawn in SVG both come out as blocks
 * measured in fractions of the picture. The inputs are literal strings and small item arrays, so
 * each case stands alone and shares no state. Notes without covers must give undefined, and an
 * unusable drawing an empty list.
 */
import { expect, test } from "vitest";
import { coverDrawingOf, coveredPicture, coversInDrawing } from "./covered_pictures.ts";

test("covers and their picture become one image", () => {
  const covers =
    "{{c1::image-occlusion:rect:left=.2:top=.1:width=.1:height=.05:oi=1}}<br>" +
    "{{c2::image-occlusion:ellipse:left=.5:top=.5:rx=.1:ry=.2:oi=1}}<br>" +
    "{{c2::image-occlusion:polygon:left=.1:top=.6:points=.1,.6 .3,.7 .2,.9}}<br>" +
    "{{c0::image-occlusion:text:left=.1:top=.1:text=Heart}}";
  const image = { i: "i" as const, url: "heart.png" };
  // The cover field is replaced by the image with its blocks. An ellipse doubles its radii, so
  // rx=.1 and ry=.2 give 0.2 by 0.4, and the c0 text yields no block.
  const covered = coveredPicture([covers, "<img>", "Heart"], [[["…"]], [["left: ", image]], [["Heart"]]])!;
  expect(covered.hidesOthers).toBe(true);
  expect(covered.lines.slice(1)).toEqual([[["left: "]], [["Heart"]]]);
  expect(covered.lines[0]).toEqual([
    [
      {
        ...image,
        blocks: [
          { cId: "c1", x: 0.2, y: 0.1, width: 0.1, height: 0.05 },
          { cId: "c2", x: 0.5, y: 0.5, width: 0.2, height: 0.4 },
          { cId: "c2", x: 0.1, y: 0.6, width: expect.closeTo(0.2), height: expect.closeTo(0.3) },
        ],
      },
    ],
  ]);
});

test("other notes stay as they are", () => {
  expect(coveredPicture(["{{c1::word}}", "<img>"], [[["word"]], [[{ i: "i", url: "x.png" }]]])).toBeUndefined();
});

test("covers that were drawn beside the picture lie on the same words, and the asked one is the first", () => {
  const fields = ["id-ao-2", "<img src='heart.png'>", '<img src="id-ao-2-Q.svg" />', '<img src="id-ao-O.svg" />'];
  expect(coverDrawingOf(fields)).toEqual({ name: "id-ao-2-Q.svg", fields: [2, 3], hidesOthers: true });
  expect(coverDrawingOf(["<img src='id-oa-1-Q.svg'>"])?.hidesOthers).toBe(false);
  expect(coverDrawingOf(["<img src='map.svg'>"])).toBeUndefined();
  const drawing = `<svg width="400" height="200" xmlns="http://www.w3.org/2000/svg"><g><title>Masks</title>
    <rect height="20" width="40" x="100" y="50" fill="#FFEBA2"/>
    <rect class="qshape" height="20" width="40" x="200" y="100" transform="rotate(90 220 110)"/>
    <ellipse cx="20" cy="20" rx="20" ry="10"/></g></svg>`;
  // Positions are divided by the drawing's size: 100/400 and 50/200 give 0.25 each. The shape with
  // qshape takes c1, so the one before it moves up to c2 and the one after stays c3.
  expect(coversInDrawing(drawing)).toEqual([
    { cId: "c2", x: 0.25, y: 0.25, width: 0.1, height: 0.1 },
    { cId: "c1", x: 0.5, y: 0.5, width: 0.1, height: 0.1, rotation: Math.PI / 2 },
    { cId: "c3", x: 0, y: 0.05, width: 0.1, height: 0.1 },
  ]);
  expect(coversInDrawing("<svg>")).toEqual([]);
});
