/*
 * Checks how `getOcclusionClozeIdForLabel` pairs the labels of a figure with the covers on a
 * note's image when several share a text.
 */
import { expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { OcclusionFigure } from "#client/records/lessons/lesson.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { getOcclusionClozeIdForLabel } from "./saved_figures.ts";

test("Of labels that read alike, each has the card of its own place", () => {
  const rect: [number, number, number, number] = [0, 0, 1, 1];
  const labels = ["ion", "pump", "ion", "wall"].map((label) => ({ label, rect }));
  const figure: OcclusionFigure = { id: "f", page: 1, crop: rect, labels };
  const cover = (cId: string, detectedText: string) => ({
    _id: cId,
    type: "shape",
    occlusionCard: { cId, detectedText },
  });
  // Card 1 covers two areas but counts once, so "ion" has the cards 1 and 3, for the labels 0 and
  // 2. "wall" has no cover and index 9 no label: both give undefined.
  const items = [cover("1", "ion"), cover("2", "pump"), cover("1", "ion"), cover("3", "ion")];
  const zib = {
    key: ["Look", { i: RichTextElementKind.IMAGE, url: "", drawingData: { items } }],
  } as unknown as ZibObject;
  expect([0, 1, 2, 3, 9].map((label) => getOcclusionClozeIdForLabel(zib, figure, label))).toEqual([
    "1",
    "2",
    "3",
    undefined,
    undefined,
  ]);
});
