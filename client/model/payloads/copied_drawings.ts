import { type DrawingItem, isForCards } from "#client/records/drawing_item.ts";
import type { DrawingElement, ImageElement, RichText, RichTextItem, StoredDrawing } from "#client/records/rich_text.ts";
import {
  createRichTextWithSingleReferenceFromId,
  isRichTextDrawingItem,
  isRichTextImageItem,
} from "../rich_text/elements.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { picturesOf } from "./pictures.ts";

/** What is drawn on an image or makes up a drawing, as far as it stands in the text. */
export const drawnOn = (item: RichTextItem): readonly DrawingItem[] => drawingIn(item)?.items ?? [];

/** The words on a drawing, and references to the documents on it. */
export const textsOn = (drawn: readonly DrawingItem[]): RichText =>
  drawn.flatMap(({ text, zibId }) => [
    ...(text ?? []),
    ...(typeof zibId === "string" ? createRichTextWithSingleReferenceFromId(zibId) : []),
  ]);

const drawingIn = (item: RichTextItem): StoredDrawing | undefined =>
  isRichTextImageItem(item) ? item.drawingData : isRichTextDrawingItem(item) ? item.drawing : undefined;

export function changeDrawingIn(item: RichTextItem, change: (drawing: StoredDrawing) => StoredDrawing): RichTextItem {
  const drawing = drawingIn(item);
  if (!drawing) return item;
  const field = isRichTextImageItem(item) ? "drawingData" : "drawing";
  return { ...(item as ImageElement | DrawingElement), [field]: change(drawing) };
}

/** Whether something is drawn on its pictures that lies on notes, perhaps those of another line, or is to come to lie there. */
export const hasStrokes = (text: RichText): boolean =>
  hasStrokesElsewhere(text) || text.some((item) => drawnOn(item).some((drawn) => !isForCards(drawn)));

export const hasStrokesElsewhere = (text: RichText): boolean => notesWithStrokes(text).length > 0;

export const notesWithStrokes = (text: RichText): readonly string[] =>
  text.flatMap((item) => drawingIn(item)?.itemZibIds ?? []);

/**
 * For a copied text, which may arrive when the notes with its strokes have gone, or where they are not: it has all that is drawn in
 * itself. From memory.
 */
export function withStrokes(text: RichText, knowledgeBaseId: string): RichText {
  return text.map((item) =>
    changeDrawingIn(item, ({ items = [], itemZibIds = [], ...drawing }) => {
      const holders = getZibCollection(knowledgeBaseId).findMany(itemZibIds, { reactive: false });
      const found = new Set(holders.map(({ _id }) => _id));
      const drawn = holders.flatMap((holder) => holder.getDirectlyStoredDrawingItems());
      return {
        ...drawing,
        items: [...items, ...drawn.filter(({ deletedAt }) => !deletedAt)],
        itemZibIds: itemZibIds.filter((id) => !found.has(id)),
      };
    }),
  );
}

/**
 * In the write that has given the note a copied text. Strokes lie on notes below the one that shows the picture, and go with it: the copy
 * needs its own.
 */
export async function keepCopiedDrawings(zib: ZibObject): Promise<void> {
  if (hasStrokes(picturesOf(zib))) await (await import("./linked_drawings.ts")).ownLinkedDrawings(zib);
}
