import { cropOf, displayedImageSize } from "#client/editor/images/image_element.ts";
import type { CoveredPictureProps, PictureCover } from "#client/editor/images/needs.ts";
import { canvasesOf, coverItemsOfPicture, settingsAround } from "#client/model/payloads/cover_areas.ts";
import type { Picture } from "#client/model/payloads/pictures.ts";
import { clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { isForCards, type DrawingItem as StoredDrawingItem } from "#client/records/drawing_item.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { getSVGPathForSquiggle } from "../ink/squiggle_path.ts";
import { type DrawingItem, isSquiggleItem, readItem } from "../items/drawing_item.ts";
import type { DrawingBounds } from "../items/pages.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";

type FixedBounds = Extract<DrawingBounds, { type: "fixed" }>;
const UNKNOWN_SIZE = 800;

/** What the places of the areas are measured in. It need not be the size of the image. */
export function boundsOfImage(image: Picture): FixedBounds {
  const { width = UNKNOWN_SIZE, height = UNKNOWN_SIZE } = image;
  const stored = canvasesOf(image).find(({ bounds }) => bounds)?.bounds;
  return stored?.type === "fixed" ? stored : { type: "fixed", width, height };
}

/** What a line shows of an image, in the same measure. */
export function seenPartOf(image: Picture): Box {
  const crop = isRichTextImageItem(image) ? cropOf(image) : undefined;
  const { height, width, x, y } = crop ?? { x: 0, y: 0, ...boundsOfImage(image) };
  return { x, y, width, height };
}

/** The covered parts of an image or drawing, in each of the forms in which they were ever stored. */
export function areasOfImage(image: Picture): DrawingItem[] {
  const blocks = isRichTextImageItem(image) ? (image.blocks ?? []) : [];
  const stored: readonly StoredDrawingItem[] =
    canvasesOf(image).find(({ items }) => items?.length)?.items ??
    blocks.map((block, i) => areaOfBlock(block, i, boundsOfImage(image)));
  return stored.flatMap((item) => (!item.deletedAt && item.occlusionCard ? (readItem(item) ?? []) : []));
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

/**
 * The image as if its seen part had always been all of it, without strokes: what is covered counts from there. Labels of covers
 * beside it have the words of what was cut off.
 */
export function asSeenPart(image: ImageElement): ImageElement {
  const part = seenPartOf(image);
  const { blocks, drawing, drawingData, legacyBlocksBackup, textData, ...shown } = image;
  const isSeen = (item: StoredDrawingItem) => doBoxesMeet(item as unknown as Box, part);
  const covers = measuredDrawing(image, part).items.filter(
    (item) => isForCards(item) && !item.deletedAt && isSeen(item),
  );
  const items = covers.map((item) => ({ ...item, x: Number(item.x) - part.x, y: Number(item.y) - part.y }));
  const bounds = { type: "fixed", width: part.width, height: part.height } as const;
  return { ...shown, ...displayedImageSize(image), ...(items.length > 0 && { drawingData: { items, bounds } }) };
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
  /** Nothing where the card asks for all areas at once. */
  clozeId: string | undefined;
  /** The clozes of a picture that is asked area by area. */
  order?: readonly string[];
  isRevealed: boolean;
  hidesOthers: boolean;
}

/** What a card shows of the areas; those that it leaves out are open. */
export function coversFor(areas: readonly DrawingItem[], practice: Practice): PractisedCover[] {
  const { clozeId, order, isRevealed, hidesOthers } = practice;
  const current = order?.indexOf(clozeId ?? "") ?? -1;
  return areas.flatMap((area): PractisedCover[] => {
    const { cId, label, frontLabel } = area.occlusionCard!;
    if (clozeId === undefined || cId === clozeId) {
      const text = isRevealed ? label : frontLabel;
      return [{ area, look: isRevealed ? "shown" : "asked", label: textOfLabel(text) }];
    }
    // In order, what was asked before is open, and what comes is still to be asked.
    const isHidden = current >= 0 ? order!.indexOf(cId) > current : hidesOthers;
    return isHidden ? [{ area, look: "hidden" }] : [];
  });
}

/** What a card asks of the image, by the settings that count for the asked area. */
export function practiceOfImage({ image, clozeId, isRevealed, hidesOthers, isInOrder }: CoveredPictureProps) {
  const areas = areasOfImage(image);
  const around = settingsAround(coverItemsOfPicture(image), clozeId);
  const order = isInOrder ? clozeOrderForImageElement(image) : undefined;
  const practice: Practice = {
    // The card that asks for the areas in turn has the name of the image. It is shown so where nobody practises it.
    clozeId: clozeId === image.imgId ? undefined : clozeId,
    order,
    isRevealed,
    hidesOthers: around.hideAllTestOne ?? hidesOthers,
  };
  return { areas, practice, zoomsToAsked: around.autoZoomInQueue && !isInOrder };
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
