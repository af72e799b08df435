import type { StoredDrawing } from "#client/records/rich_text.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { picturesOf } from "./pictures.ts";

/**
 * In the write that has given the note a copied text. Strokes lie on notes below the one that shows the picture, and go with it: the copy
 * needs its own.
 */
export async function keepCopiedDrawings(zib: ZibObject): Promise<void> {
  const hasStrokes = picturesOf(zib).some((picture) => {
    const { drawing, drawingData } = picture as { drawing?: StoredDrawing; drawingData?: StoredDrawing };
    return !!(drawing ?? drawingData)?.itemZibIds?.length;
  });
  if (hasStrokes) await (await import("./linked_drawings.ts")).ownLinkedDrawings(zib);
}
