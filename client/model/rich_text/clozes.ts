import type { DrawingItem } from "#client/records/drawing_item.ts";
import {
  type DrawingElement,
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { isRichTextDrawingItem, isRichTextImageItem, textOfItem } from "./elements.ts";

/** The ids of the clozes in the text, each once, in the order in which they begin. */
export function clozeIdentifiersInText(richText: RichText | null | undefined): string[] {
  return [...new Set(richText?.flatMap(clozeIdsOfItem))];
}

function clozeIdsOfItem(item: RichTextItem): string[] {
  if (!item || typeof item === "string") return [];
  const clozeId = RichTextMark.CLOZE in item ? item[RichTextMark.CLOZE] : undefined;
  const own = clozeId ? [clozeId] : [];
  if (item.i === RichTextElementKind.LATEX) return [...own, ...(item.latexClozes ?? [])];
  if (!isRichTextImageItem(item) && !isRichTextDrawingItem(item)) return own;
  // In order, the whole picture is a card too.
  const whole = item.practiceInOrder && item.imgId ? [item.imgId] : [];
  return [...own, ...clozeOrderForImageElement(item), ...whole];
}

/** The clozes of the areas of an image or drawing, in the stored order; those that it does not name follow as they stand. */
export function clozeOrderForImageElement(image: ImageElement | DrawingElement): string[] {
  const present = new Set(areasOfImageElement(image).flatMap((area) => area?.cId || []));
  // Areas kept in other Zibs are known by the stored order only.
  const stored = isRichTextDrawingItem(image) ? image.drawing : image.drawingData;
  const isKnown = (id: string) => present.has(id) || !!stored?.itemZibIds?.length;
  return [...new Set([...(image.clozeOrder ?? []).filter(isKnown), ...present])];
}

/** The covered parts, in each of the forms in which they were ever stored. */
export function areasOfImageElement(image: ImageElement | DrawingElement) {
  const cards = (items: readonly DrawingItem[] = []) =>
    items.filter((item) => !item.deletedAt).map((item) => item.occlusionCard);
  if (isRichTextDrawingItem(image)) return cards((image.drawing ?? image.state)?.items);
  return [...cards(image.drawingData?.items), ...cards(image.drawing?.items), ...(image.blocks ?? [])];
}

export const imageElementHasClozeIdentifier = (image: ImageElement | DrawingElement, clozeId: string): boolean =>
  clozeOrderForImageElement(image).includes(clozeId);

/** Gives everything that stands in a cloze to the first one. */
export function mergeAllClozes(richText: RichText): RichText {
  const isInCloze = (item: RichTextItem) =>
    typeof item === "object" && RichTextMark.CLOZE in item && !!item[RichTextMark.CLOZE];
  const first = richText.find(isInCloze) as { [RichTextMark.CLOZE]: string } | undefined;
  if (!first) return richText;
  return richText.map((item) =>
    isInCloze(item) ? ({ ...(item as object), [RichTextMark.CLOZE]: first[RichTextMark.CLOZE] } as RichTextItem) : item,
  );
}

/**
 * The stretches of elements in a cloze, as first and last index. White space outside of any cloze lies within a stretch
 * but neither begins nor ends one.
 */
export function findElementRuns(
  richText: RichText | null | undefined,
  clozeId: unknown,
): { startIndex: number; endIndex: number }[] {
  const runs: { startIndex: number; endIndex: number }[] = [];
  let isOpen = false;
  richText?.forEach((item, index) => {
    const itemClozeId = typeof item === "object" && RichTextMark.CLOZE in item ? item[RichTextMark.CLOZE] : undefined;
    if (itemClozeId !== undefined && itemClozeId === String(clozeId)) {
      if (isOpen) runs.at(-1)!.endIndex = index;
      else runs.push({ startIndex: index, endIndex: index });
      isOpen = true;
    } else if (itemClozeId !== undefined || textOfItem(item)?.trim() !== "") isOpen = false;
  });
  return runs;
}
