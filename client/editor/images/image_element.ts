import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** The size that the user last chose. New images come in it. */
export const lastSelectedImagePercent = createSetting<number>({
  key: "lastSelectedImagePercent",
  syncType: SettingSyncType.Sync,
});

/** Offers to turn pasted images into their text. */
export const labsImageToTextMenuOnPaste = createSetting<boolean>({
  key: "labsImageToTextMenuOnPaste",
  syncType: SettingSyncType.Sync,
});

/** Whether words may be sent to the image archive, to find images there. Asked before the first search. */
export const enableInternetImageSearch = createSetting<boolean>({
  key: "enableInternetImageSearch",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** Where the image of a note stands that is beside its text. */
export const rightFloatingImageMode = createSetting<"gutter" | "inline">({
  key: "rightFloatingImageMode",
  syncType: SettingSyncType.Sync,
});

/** `size` reads "100x50", or names the width alone. */
export function imageElement(url: string, title: string, size = ""): ImageElement {
  const [width, height] = (size.match(/\d+(\.\d+)?/g) ?? []).map(Number);
  return {
    i: RichTextElementKind.IMAGE,
    url,
    ...(title && { title }),
    ...(width && { width }),
    ...(height && { height }),
  };
}

/** Of an image that pasted texts may bring along. */
export function isImageAddress(text: string): boolean {
  return /^(https?:\/\/\S|data:image\/)/i.test(text);
}

function isPositiveFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && value > 0 && Number.isFinite(value);
}

export interface ImageSize {
  width?: number;
  height?: number;
}

/** The part of the image that its drawing leaves to be seen, in the measure of the drawing's bounds. */
export function cropOf({ drawing, drawingData }: ImageElement) {
  const bounds = drawingData?.bounds ?? drawing?.bounds;
  if (bounds?.type !== "fixed" || !bounds.crop) return undefined;
  const { x = 0, y = 0, width, height } = bounds.crop;
  return [bounds.width, width, height].every(isPositiveFiniteNumber) ? { x, y, width, height, bounds } : undefined;
}

/** For the style of an `img`: it shows the part that is left to be seen. */
export function viewBoxOfImage(image: ImageElement): string {
  const crop = cropOf(image);
  if (!crop) return "";
  const { bounds, height, width, x, y } = crop;
  const parts = [x / bounds.width, y / bounds.height, width / bounds.width, height / bounds.height];
  return `xywh(${parts.map((part) => `${100 * part}%`).join(" ")})`;
}

/** The stored size is that of the whole image. One scale serves both sides, so a crop keeps its own proportions. */
export function displayedImageSize(image: ImageElement): ImageSize {
  const [width, height] = [image.width, image.height].map((side) => (isPositiveFiniteNumber(side) ? side : undefined));
  const crop = cropOf(image);
  if (!crop || !width) return { width, height };
  const scale = width / crop.bounds.width;
  return { width: crop.width * scale, height: crop.height * scale };
}

/** The size to store for an image that is to be seen in this one. */
export function imageSizeBeforeCrop(image: ImageElement, width?: number, height?: number): ImageSize {
  const crop = cropOf(image);
  if (!crop || !isPositiveFiniteNumber(crop.bounds.height)) return { width, height };
  return {
    width: width && (width * crop.bounds.width) / crop.width,
    height: height && (height * crop.bounds.height) / crop.height,
  };
}
