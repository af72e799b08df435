/*
 * Turns the free text of a model's answer into boxes with their words, in the units of the given
 * size. Each entry is checked, scaled and brought to a least size; then neighbours are merged, and
 * padding comes last. That order matters: merging looks at the enlarged boxes, but the padding
 * cannot make separate labels join.
 */
import { type Box, boxAround, doBoxesMeet } from "../items/points.ts";

/** Words that were found in a picture, and where. */
export interface DetectedTextBlock extends Box {
  detectedText: string;
}

/**
 * Both hold before the padding, so a finished cover is at least 32 by 22.
 */
const LEAST_WIDTH = 24;
const LEAST_HEIGHT = 14;
/** Words with less between them belong to one label. */
const GAP = { x: 8, y: 2 };
const PADDING = 4;

/** What a model answers: places in parts of the picture. Anything else in its answer is left out. */
export function readDetectedText(answer: string, size: { width: number; height: number }): DetectedTextBlock[] {
  // Takes all from the first opening bracket to the last closing one, so prose around the list is
  // dropped. Without brackets the result is empty, but brackets around something other than JSON
  // make JSON.parse throw, which callers have to expect.
  const [json] = /\[[\s\S]*\]/.exec(answer) ?? [];
  if (!json) return [];
  const found: unknown = JSON.parse(json);
  if (!Array.isArray(found)) return [];
  const blocks = found.flatMap((block): DetectedTextBlock[] => {
    // A null entry becomes an empty object, whose missing fields then fail the check instead of
    // throwing here.
    const { x, y, width, height, text } = (block ?? {}) as Record<string, unknown>;
    const numbers = [x, y, width, height];
    // Places are fractions from 0 to 1, both included. An entry given in pixels, such as x 120, is
    // left out.
    const isPlace = numbers.every((part) => typeof part === "number" && part >= 0 && part <= 1);
    if (!isPlace || typeof text !== "string" || !text.trim()) return [];
    const [left, top, across, down] = numbers as [number, number, number, number];
    const place = {
      x: left * size.width,
      y: top * size.height,
      width: across * size.width,
      height: down * size.height,
    };
    return [expandToMinHeightWidth({ ...place, detectedText: text.trim() }, LEAST_WIDTH, LEAST_HEIGHT)];
  });
  return mergeNeighbours(blocks);
}

function expandToMinHeightWidth(block: DetectedTextBlock, width: number, height: number): DetectedTextBlock {
  const [across, down] = [Math.max(block.width, width), Math.max(block.height, height)];
  // Grows equally to both sides, so the middle stays. From x 500 and width 4, a least width of 24
  // gives x 490.
  const [x, y] = [block.x - (across - block.width) / 2, block.y - (down - block.height) / 2];
  return { ...block, x, y, width: across, height: down };
}

/** Each label once, with a little room around it. */
function mergeNeighbours(blocks: readonly DetectedTextBlock[]): DetectedTextBlock[] {
  const merged: DetectedTextBlock[] = [];
  for (let block of blocks.toSorted((a, b) => a.x - b.x)) {
    // A merged box is larger and may now reach labels that were too far away before, so the search
    // starts again after each merge. Each round takes one box out of the list, so it comes to an
    // end.
    for (let i = merged.findIndex((other) => isBeside(block, other)); i >= 0; ) {
      block = mergeToSharedBoundingBlock(merged.splice(i, 1)[0]!, block);
      i = merged.findIndex((other) => isBeside(block, other));
    }
    merged.push(block);
  }
  return merged.map((block) => ({
    ...block,
    x: block.x - PADDING,
    y: block.y - PADDING,
    width: block.width + 2 * PADDING,
    height: block.height + 2 * PADDING,
  }));
}

/**
 * Widens the second box by the gap on every side and tests whether the two then meet. Across, 8
 * bridges the space between words; down, just 2 keeps most stacked lines apart.
 */
const isBeside = (a: Box, { x, y, width, height }: Box): boolean =>
  doBoxesMeet(a, { x: x - GAP.x, y: y - GAP.y, width: width + 2 * GAP.x, height: height + 2 * GAP.y });

/** The words of the left one come first. */
function mergeToSharedBoundingBlock(a: DetectedTextBlock, b: DetectedTextBlock): DetectedTextBlock {
  // Decided by x alone, whichever was found first; with equal x the words of b lead.
  const [left, right] = a.x < b.x ? [a, b] : [b, a];
  const { x, y, width, height } = boxAround([a, b])!;
  return { x, y, width, height, detectedText: `${left.detectedText} ${right.detectedText}`.trim() };
}
