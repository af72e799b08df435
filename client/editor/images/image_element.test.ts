/*
 * Checks that the stored size of an image and the size in which its crop is seen convert into each
 * other.
 */
import { expect, test } from "vitest";
import type { ImageElement } from "#client/records/rich_text.ts";
import { displayedImageSize, imageSizeBeforeCrop } from "./image_element.ts";

const whole: ImageElement = { i: "i", url: "", width: 800, height: 600 };
/**
 * Against a stored width of 800 the scale is 800 / 1600 = 0.5, so the crop of 400 by 300 is seen
 * as 200 by 150.
 */
const bounds = { type: "fixed", width: 1600, height: 1200, crop: { width: 400, height: 300 } } as const;
const cropped = { ...whole, drawingData: { bounds } };

test("a cropped image is seen smaller than it is stored", () => {
  expect(displayedImageSize(whole)).toEqual({ width: 800, height: 600 });
  expect(displayedImageSize(cropped)).toEqual({ width: 200, height: 150 });
  expect(displayedImageSize({ ...cropped, width: 0 })).toEqual({ height: 600 });
  expect(imageSizeBeforeCrop(cropped, 200, 150)).toEqual({ width: 800, height: 600 });
  expect(imageSizeBeforeCrop(cropped, 200)).toEqual({ width: 800 });
});
