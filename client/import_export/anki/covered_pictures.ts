import type { OcclusionBlock, RichText } from "#client/records/rich_text.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { clozeIdOf } from "./field_text.ts";

const covers = /\{\{c(\d+)::image-occlusion:(\w+):(.*?)\}\}/gs;

export interface CoveredPicture {
  lines: RichText[][];
  hidesOthers: boolean;
}

/**
 * A note of a picture with covered parts has the picture in one field, and in another one the covers, written as clozes. Here
 * both are one image, in the place of the covers. Nothing for other notes.
 */
export function coveredPicture(fields: readonly string[], lines: readonly RichText[][]): CoveredPicture | undefined {
  const coverField = fields.findIndex((field) => field.search(covers) >= 0);
  const pictureField = lines.findIndex((field) => field.flat().some(isImage));
  if (coverField < 0 || pictureField < 0) return undefined;
  const image = lines[pictureField]!.flat().find(isImage)!;
  const blocks = [...fields[coverField]!.matchAll(covers)].flatMap(([, number, shape, places]) => {
    const place = placeOf(shape!, Object.fromEntries(places!.split(":").map((part) => part.split("="))));
    // Number 0 is for words and shapes that cover nothing.
    return number !== "0" && place ? [{ cId: clozeIdOf(number!), ...place }] : [];
  });
  return {
    lines: lines.map((field, i) => {
      if (i === coverField) return [[{ ...image, blocks }]];
      // Words may stand beside it.
      return field.map((line) => line.filter((item) => item !== image)).filter((line) => line.length > 0);
    }),
    hidesOthers: /:oi=1\b/.test(fields[coverField]!),
  };
}

const isImage = (item: RichText[number]) => typeof item === "object" && item.i === RichTextElementKind.IMAGE;

/** In parts of the picture's size. What is round or has corners becomes the box around it. */
function placeOf(
  shape: string,
  { left, top, width, height, rx, ry, points }: Record<string, string | undefined>,
): Omit<OcclusionBlock, "cId"> | undefined {
  const corner = { x: Number(left), y: Number(top) };
  if (shape === "rect") return { ...corner, width: Number(width), height: Number(height) };
  if (shape === "ellipse") return { ...corner, width: 2 * Number(rx), height: 2 * Number(ry) };
  if (shape !== "polygon" || !points) return undefined;
  const [xs, ys] = [0, 1].map((axis) => points.split(" ").map((point) => Number(point.split(",")[axis])));
  return { ...corner, width: Math.max(...xs!) - Math.min(...xs!), height: Math.max(...ys!) - Math.min(...ys!) };
}
