/*
 * Builds picture elements whose covers become cards: a leaf with up to three hidden words, and a
 * line of text with one. Both functions make their covers through `cover`, which gives each a new
 * id. Positions are in the units of `bounds`, not in the size at which the picture is shown.
 */
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { type DrawingElement, type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { leafPictureUrl } from "./leaf_picture.ts";

/** "labels" also asks by a hint, and answers with a word. */
export type LeafMode = "ordered" | "single" | "labels" | "all";

/**
 * One fixed creation time for all drawn items, so it does not vary between calls.
 */
const DRAWN_AT = 1780000000000;

/** Where the words stand in the picture. */
const leafParts = [
  { id: "lamina", x: 198, y: 72, width: 95, height: 32, answer: "Lamina", hint: "Broad, flat surface" },
  { id: "veins", x: 348, y: 275, width: 72, height: 32, answer: "Veins", hint: "Transport bundles" },
  { id: "petiole", x: 28, y: 300, width: 92, height: 32, answer: "Petiole", hint: "Leaf stalk" },
] as const;

/** A leaf with three words in it. Without a mode nothing is covered. */
export function leafOcclusionImage(mode?: LeafMode): ImageElement {
  // The picture is shown at three quarters of its 640 by 360 drawing space, so a cover at x 198
  // appears at 148.5.
  const picture = { i: RichTextElementKind.IMAGE, url: leafPictureUrl, width: 480, height: 270 } as const;
  if (!mode) return picture;
  const isOrdered = mode === "ordered";
  // "single" covers the lamina only; the other modes cover all three words.
  const covered = mode === "single" ? leafParts.slice(0, 1) : leafParts;
  // Covers get `zIndex` 1 to 3. With "labels", the later `occlusionCard` replaces the one from
  // `cover`, but must repeat `cId`.
  return {
    ...picture,
    ...(isOrdered && { imgId: "p_leaf-sequence" }),
    practiceInOrder: isOrdered,
    testInSequenceOrder: isOrdered ? "sequence" : "random",
    clozeOrder: leafParts.map(({ id }) => id),
    drawingData: {
      itemZibIds: [],
      bounds: { type: "fixed", width: 640, height: 360 },
      items: covered.map(({ answer, height, hint, id, width, x, y }, i) => ({
        ...cover({ x, y, width, height }, id),
        opacity: 1,
        zIndex: i + 1,
        ...(mode === "labels" && { occlusionCard: { cId: id, frontLabel: [hint], label: [answer] } }),
      })),
    },
  };
}

/** One line on a canvas, with or without a cover over its middle word. */
export function foodChainDrawing(withHiddenWord: boolean): DrawingElement {
  // The text lies at `zIndex` 0.
  const text: DrawingItem = {
    _id: generateId(),
    type: "text",
    createdAt: DRAWN_AT,
    x: 35,
    y: 75,
    width: 570,
    height: 60,
    rotation: 0,
    text: ["Sun → Grass → Rabbit"],
    fontSize: 32,
    zIndex: 0,
  };
  // The same three-quarter scale: 640 by 230 becomes 480 by 172, rounded down.
  return {
    i: RichTextElementKind.DRAWING,
    imgId: "food-chain",
    width: 480,
    height: 172,
    drawing: {
      bounds: { type: "fixed", width: 640, height: 230 },
      itemZibIds: [],
      items: withHiddenWord ? [text, cover({ x: 134, y: 75, width: 98, height: 42 }, "producer")] : [text],
    },
  };
}

/**
 * `cId` names the card, while `_id` differs with each call, so two copies of a picture can stand
 * in one document.
 */
function cover(place: { x: number; y: number; width: number; height: number }, cId: string): DrawingItem {
  return {
    _id: generateId(),
    type: "shape",
    shape: "rect",
    createdAt: DRAWN_AT,
    ...place,
    rotation: 0,
    color: 1,
    thickness: 2,
    dashing: "solid",
    text: [],
    occlusionCard: { cId },
  };
}
