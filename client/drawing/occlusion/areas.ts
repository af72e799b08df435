import { cropOf } from "#client/editor/images/image_element.ts";
import type { CoveredPictureProps, PictureCover } from "#client/editor/images/needs.ts";
import { clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import type { DrawingItem as StoredDrawingItem } from "#client/records/drawing_item.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { getSVGPathForSquiggle } from "../ink/squiggle_path.ts";
import { type DrawingItem, isSquiggleItem, readItem, type ViewableOcclusionAreaItem } from "../items/drawing_item.ts";
import type { DrawingBounds } from "../items/pages.ts";
import type { Box } from "../items/points.ts";

type FixedBounds = Extract<DrawingBounds, { type: "fixed" }>;
const UNKNOWN_SIZE = 800;

/** What the places of the areas are measured in. It need not be the size of the image. */
export function boundsOfImage({ drawingData, drawing, width, height }: ImageElement): FixedBounds {
  const stored = drawingData?.bounds ?? drawing?.bounds;
  if (stored?.type === "fixed") return stored;
  return { type: "fixed", width: width ?? UNKNOWN_SIZE, height: height ?? UNKNOWN_SIZE };
}

/** What a line shows of an image, in the same measure. */
export function seenPartOf(image: ImageElement): Box {
  const { height, width, x, y } = cropOf(image) ?? { x: 0, y: 0, ...boundsOfImage(image) };
  return { x, y, width, height };
}

/** The covered parts of an image, in each of the forms in which they were ever stored. */
export function areasOfImage(image: ImageElement): DrawingItem[] {
  const { drawingData, drawing, blocks } = image;
  const stored: readonly StoredDrawingItem[] = drawingData?.items?.length
    ? drawingData.items
    : drawing?.items?.length
      ? drawing.items
      : (blocks ?? []).map((block, i) => areaOfBlock(block, i, boundsOfImage(image)));
  return stored.flatMap((item) => (!item.deletedAt && item.occlusionCard ? (readItem(item) ?? []) : []));
}

/** What the area around the asked one says of its cards. It counts more than what the note says. */
function settingsAround(image: ImageElement, asked?: DrawingItem): ViewableOcclusionAreaItem | undefined {
  const stored = (image.drawingData ?? image.drawing)?.items ?? [];
  const around = stored.flatMap((item) =>
    item.type === "viewable_occlusion_area" && !item.deletedAt ? (readItem(item) ?? []) : [],
  );
  return around.find((item) => asked && isMostlyWithin(asked, item)) as ViewableOcclusionAreaItem | undefined;
}

function isMostlyWithin(inner: Box, outer: Box): boolean {
  const shared = (from: "x" | "y", size: "width" | "height") =>
    Math.min(inner[from] + inner[size], outer[from] + outer[size]) - Math.max(inner[from], outer[from]);
  const [across, down] = [shared("x", "width"), shared("y", "height")];
  return across > 0 && down > 0 && across * down > (inner.width * inner.height) / 2;
}

/**
 * What an editor works on. The places of covers mean nothing without the measure that they were drawn in: the image's own
 * size is one only for those that are still to come, and for the oldest, which were parts of any size.
 */
export function measuredDrawing(image: ImageElement, size: { width: number; height: number }) {
  const { drawingData, drawing } = image;
  const older = drawing?.items?.length ? drawing : undefined;
  const isMeasured = drawingData?.bounds || drawingData?.items?.length || drawing?.bounds || older;
  const bounds: FixedBounds = isMeasured ? boundsOfImage(image) : { type: "fixed", ...size };
  // The older form holds strokes beside the covers.
  const items = drawingData?.items ?? older?.items ?? areasOfImage({ ...image, drawingData: { bounds } });
  return { ...drawingData, items: items as StoredDrawingItem[], bounds };
}

/** Its place was a part of the image's size. */
function areaOfBlock(
  { x, y, width, height, rotation = 0, ...occlusionCard }: NonNullable<ImageElement["blocks"]>[number],
  index: number,
  bounds: FixedBounds,
): StoredDrawingItem {
  return {
    _id: `block${index}_${occlusionCard.cId}`,
    type: "shape",
    shape: "rect",
    x: x * bounds.width,
    y: y * bounds.height,
    width: width * bounds.width,
    height: height * bounds.height,
    rotation,
    opacity: 1,
    color: "black",
    thickness: 1,
    occlusionCard,
  };
}

export interface PractisedCover {
  area: DrawingItem;
  /** "asked" is what the card asks for, "shown" its answer, "hidden" what belongs to another card. */
  look: "asked" | "shown" | "hidden";
  label?: string;
}

export interface Practice {
  clozeId: string;
  /** The clozes of a picture that is asked area by area. */
  order?: readonly string[];
  isRevealed: boolean;
  hidesOthers: boolean;
}

/** What a card shows of the areas; those that it leaves out are open. */
export function coversFor(areas: readonly DrawingItem[], practice: Practice): PractisedCover[] {
  const { clozeId, order, isRevealed, hidesOthers } = practice;
  const current = order?.indexOf(clozeId) ?? -1;
  return areas.flatMap((area): PractisedCover[] => {
    const { cId, label, frontLabel } = area.occlusionCard!;
    if (cId === clozeId) {
      const text = isRevealed ? label : frontLabel;
      return [{ area, look: isRevealed ? "shown" : "asked", label: textOfLabel(text) }];
    }
    // In order, what was asked before is open, and what comes is still to be asked.
    const isHidden = current >= 0 ? order!.indexOf(cId) > current : hidesOthers;
    return isHidden ? [{ area, look: "hidden" }] : [];
  });
}

/** What a card asks of the image, by the settings that count for the asked area. */
export function practiceOfImage({ image, clozeId, isRevealed, hidesOthers }: CoveredPictureProps) {
  const areas = areasOfImage(image);
  const asked = areas.find(({ occlusionCard }) => occlusionCard!.cId === clozeId);
  const around = settingsAround(image, asked);
  const order = image.practiceInOrder ? clozeOrderForImageElement(image) : undefined;
  const practice: Practice = { clozeId, order, isRevealed, hidesOthers: around?.hideAllTestOne ?? hidesOthers };
  return { areas, practice, zoomsToAsked: around?.autoZoomInQueue };
}

export function coversOfCard(card: CoveredPictureProps): PictureCover[] {
  const { areas, practice } = practiceOfImage(card);
  const image = { x: 0, y: 0, ...boundsOfImage(card.image) };
  return coversFor(areas, practice).map((cover) => pictureCover(cover, image));
}

export function pictureCover({ area, ...cover }: PractisedCover, { x, y, width, height }: Box): PictureCover {
  return {
    ...cover,
    clozeId: area.occlusionCard!.cId,
    left: (area.x - x) / width,
    top: (area.y - y) / height,
    width: area.width / width,
    height: area.height / height,
    rotation: area.rotation,
    ...(isSquiggleItem(area) && { tape: { path: pathOfTape(area)!, width: area.width, height: area.height } }),
  };
}

/** A tape covers what lies below its ink, and not the box around it. Measured from the corner of that. */
export const pathOfTape = (area: DrawingItem): string | undefined =>
  isSquiggleItem(area) ? getSVGPathForSquiggle(area) : undefined;

/** For the style of an element that stands on a picture of the part. */
export const placeInPart = ({ x, y, width, height }: Box, part: Box) => ({
  left: `${(100 * (x - part.x)) / part.width}%`,
  top: `${(100 * (y - part.y)) / part.height}%`,
  width: `${(100 * width) / part.width}%`,
  height: `${(100 * height) / part.height}%`,
});

export const textOfLabel = (label: unknown): string | undefined =>
  typeof label === "string"
    ? label || undefined
    : Array.isArray(label)
      ? label.map((item) => (typeof item === "string" ? item : (item?.text ?? ""))).join("") || undefined
      : undefined;
