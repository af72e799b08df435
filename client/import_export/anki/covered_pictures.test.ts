import { expect, test } from "vitest";
import { coveredPicture } from "./covered_pictures.ts";

test("covers and their picture become one image", () => {
  const covers =
    "{{c1::image-occlusion:rect:left=.2:top=.1:width=.1:height=.05:oi=1}}<br>" +
    "{{c2::image-occlusion:ellipse:left=.5:top=.5:rx=.1:ry=.2:oi=1}}<br>" +
    "{{c2::image-occlusion:polygon:left=.1:top=.6:points=.1,.6 .3,.7 .2,.9}}<br>" +
    "{{c0::image-occlusion:text:left=.1:top=.1:text=Heart}}";
  const image = { i: "i" as const, url: "heart.png" };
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
