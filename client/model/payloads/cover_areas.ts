import type { DrawingItem } from "#client/records/drawing_item.ts";
import type { StoredDrawing } from "#client/records/rich_text.ts";
import { isRichTextImageItem } from "../rich_text/elements.ts";
import { drawingOf } from "./linked_drawings.ts";
import type { Picture } from "./pictures.ts";

/** What lies on a picture and stands in its text. Images that have an older form too have been written anew since. */
export const canvasesOf = (picture: Picture): StoredDrawing[] =>
  [drawingOf(picture), isRichTextImageItem(picture) ? picture.drawing : undefined].filter((canvas) => !!canvas);

/** The area that somebody has drawn around a cover, with settings for the cards in it. These count more than those of the note. */
export function areaAround(picture: Picture, clozeId: string): DrawingItem | undefined {
  const stored = canvasesOf(picture).find(({ items }) => items?.length)?.items ?? [];
  const items = stored.filter((item) => !item.deletedAt);
  const asked = items.find(({ occlusionCard }) => occlusionCard?.cId === clozeId);
  return asked && items.find((item) => item.type === "viewable_occlusion_area" && isMostlyWithin(asked, item));
}

function isMostlyWithin(inner: DrawingItem, outer: DrawingItem): boolean {
  const [one, other] = [inner, outer] as unknown as Record<"x" | "y" | "width" | "height", number>[];
  const shared = (from: "x" | "y", size: "width" | "height") =>
    Math.min(one![from] + one![size], other![from] + other![size]) - Math.max(one![from], other![from]);
  const [across, down] = [shared("x", "width"), shared("y", "height")];
  return across > 0 && down > 0 && across * down > (one!.width * one!.height) / 2;
}
