import type { DrawingItem as StoredDrawingItem } from "#client/records/drawing_item.ts";
import { type DrawingElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { DrawingItem } from "./drawing_item.ts";

/** A canvas of this size for the text of a line. The items move to notes of their own once the line has them. */
export function makeDrawingElement(
  size: { width: number; height: number },
  items: readonly DrawingItem[] = [],
): DrawingElement {
  return {
    i: RichTextElementKind.DRAWING,
    imgId: `p_${generateId()}`,
    ...size,
    drawing: {
      items: [...items] as unknown as StoredDrawingItem[],
      itemZibIds: [],
      bounds: { type: "fixed", ...size },
      zOrderVersion: 2,
    },
  };
}
