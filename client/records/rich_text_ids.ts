import type { OcclusionBlock, RichText, RichTextElement, StoredDrawing } from "./rich_text.ts";
import { RichTextElementKind, RichTextMark } from "./rich_text.ts";

/**
 * The ids of the Zibs that a text points to, in order and with repetitions. Zibs that hold the items of a drawing count.
 * Takes anything, since stored records may hold anything.
 */
export function getZibIdsFromRichText(richText: RichText | null | undefined): string[] {
  if (!Array.isArray(richText)) return [];
  const ids: string[] = [];
  for (const item of richText as RichText) {
    if (!item || typeof item === "string") continue;
    for (const id of idsOfElement(item)) if (typeof id === "string" && id) ids.push(id);
  }
  return ids;
}

const noIds: readonly string[] = [];

function idsOfElement(element: RichTextElement): readonly (string | undefined)[] {
  switch (element.i) {
    case RichTextElementKind.ZIB:
      return [element._id];
    case RichTextElementKind.TEXT:
      return element[RichTextMark.INLINE_LINK] ? [element[RichTextMark.INLINE_LINK]] : noIds;
    case RichTextElementKind.IMAGE:
      return [...linkedZibIds(element.blocks), ...itemZibIds(element.drawingData)];
    case RichTextElementKind.DRAWING:
      return itemZibIds(element.drawing);
    default:
      return noIds;
  }
}

const linkedZibIds = (blocks: OcclusionBlock[] | undefined) => blocks?.map((block) => block.linkedZibId) ?? noIds;
const itemZibIds = (drawing: StoredDrawing | undefined) => drawing?.itemZibIds ?? noIds;
