import type { CoverSettings, DrawingItem } from "#client/records/drawing_item.ts";
import type { StoredDrawing } from "#client/records/rich_text.ts";
import { isRichTextImageItem } from "../rich_text/elements.ts";
import { drawingOf } from "./linked_drawings.ts";
import type { Picture } from "./pictures.ts";

/** What lies on a picture and stands in its text. Images that have an older form too have been written anew since. */
export const canvasesOf = (picture: Picture): StoredDrawing[] =>
  [drawingOf(picture), isRichTextImageItem(picture) ? picture.drawing : undefined].filter((canvas) => !!canvas);

/** The covers on a picture, with the areas around them. */
export const coverItemsOfPicture = (picture: Picture): readonly DrawingItem[] =>
  canvasesOf(picture).find(({ items }) => items?.length)?.items ?? [];

type Place = Record<"x" | "y" | "width" | "height", number>;
type Item = Pick<DrawingItem, "type" | "createdAt" | "deletedAt" | "occlusionCard">;

/**
 * The areas with settings around a cover, the latest first. They cover more than half of it. One that covers less of it than
 * another is not meant: it lies around a neighbour.
 */
export function areasAround<Area extends Item>(items: readonly Area[], cover: Item): Area[] {
  const areas = items.filter((item) => item.type === "viewable_occlusion_area" && !item.deletedAt);
  const shares = areas.map((area) => shareWithin(cover as unknown as Place, area as unknown as Place));
  const largest = Math.max(0.5, ...shares);
  const around = areas.filter((_, i) => shares[i]! > 0.5 && shares[i]! >= largest).reverse();
  return around.sort((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
}

/** What the areas around a cover say of its card. It counts more than what the note says. */
export function settingsAround(items: readonly Item[], clozeId: string): CoverSettings {
  const asked = items.find((item) => !item.deletedAt && item.occlusionCard?.cId === clozeId);
  const areas = (asked ? areasAround(items, asked) : []) as CoverSettings[];
  const settingOf = (name: keyof CoverSettings) => areas.find((area) => typeof area[name] === "boolean")?.[name];
  return {
    typeInLabelsInQueue: settingOf("typeInLabelsInQueue"),
    autoZoomInQueue: settingOf("autoZoomInQueue"),
    hideAllTestOne: settingOf("hideAllTestOne"),
  };
}

function shareWithin(inner: Place, outer: Place): number {
  const shared = (from: "x" | "y", size: "width" | "height") =>
    Math.min(inner[from] + inner[size], outer[from] + outer[size]) - Math.max(inner[from], outer[from]);
  const [across, down] = [shared("x", "width"), shared("y", "height")];
  return across > 0 && down > 0 ? (across / inner.width) * (down / inner.height) : 0;
}
