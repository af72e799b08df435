import {
  type OcclusionBlock,
  type RichText,
  type RichTextElement,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type StoredDrawing,
  type TextElement,
  type ZibElement,
} from "#client/records/rich_text.ts";
import { isRichTextTextItem, isRichTextZibReferenceItem } from "./elements.ts";

export { getZibIdsFromRichText } from "#client/records/rich_text_ids.ts";

/** What an id becomes. Only the Zibs that hold a drawing's items may be left out, by answering nothing. */
type MapId = (id: string) => string | null | undefined;

/** The text with every Zib id in it replaced: references, links, drawings and the texts kept of removed Zibs. */
export function remapZibIds(richText: RichText, map: MapId): RichText;
export function remapZibIds(richText: RichText | null | undefined, map: MapId): RichText | undefined;
export function remapZibIds(richText: RichText | null | undefined, map: MapId): RichText | undefined {
  return richText?.map((item) => (item && typeof item === "object" ? remapElement(item, map) : item));
}

function remapElement(element: RichTextElement, map: MapId): RichTextElement {
  const mapText = <T extends RichText | string | undefined>(text: T) =>
    (Array.isArray(text) ? remapZibIds(text as RichText, map) : text) as T;
  // The oldest references carry no kind.
  switch (element.i ?? RichTextElementKind.ZIB) {
    case RichTextElementKind.ZIB: {
      const reference = element as ZibElement;
      return {
        ...reference,
        _id: map(reference._id) as string,
        ...mappedLink(reference, map),
        ...(reference.textOfDeletedZib && { textOfDeletedZib: mapText(reference.textOfDeletedZib) }),
      };
    }
    case RichTextElementKind.TEXT:
      return { ...(element as TextElement), ...mappedLink(element as TextElement, map) };
    case RichTextElementKind.DRAWING:
      if (element.i !== RichTextElementKind.DRAWING) return element;
      return { ...element, drawing: remapItemZibIds(element.drawing ?? {}, map) };
    case RichTextElementKind.IMAGE: {
      if (element.i !== RichTextElementKind.IMAGE) return element;
      const image = { ...element };
      image.blocks &&= image.blocks.map(
        (block): OcclusionBlock => ({
          ...block,
          ...(block.linkedZibId && { linkedZibId: map(block.linkedZibId) as string }),
          ...(block.label && { label: mapText(block.label) }),
          ...(block.frontLabel && { frontLabel: mapText(block.frontLabel) }),
        }),
      );
      image.label &&= mapText(image.label);
      image.frontLabel &&= mapText(image.frontLabel);
      image.drawingData &&= remapItemZibIds(image.drawingData, map);
      return image;
    }
    default:
      return element;
  }
}

function mappedLink(element: ZibElement | TextElement, map: MapId) {
  const link = element[RichTextMark.INLINE_LINK];
  return link ? { [RichTextMark.INLINE_LINK]: map(link) as string } : undefined;
}

function remapItemZibIds(drawing: StoredDrawing, map: MapId): StoredDrawing {
  return drawing.itemZibIds ? { ...drawing, itemZibIds: drawing.itemZibIds.flatMap((id) => map(id) || []) } : drawing;
}

export function getZibAndAliasIdsFromRichText(richText: RichText): { _id: string; aliasId?: string }[] {
  return richText.filter(isRichTextZibReferenceItem).map(({ _id, aliasId }) => ({ _id, aliasId }));
}

/** Passes every reference and text element through the function. A string in answer stands in its place. */
export function remapZibReferencesAndInlineLinks(
  richText: RichText,
  map: (element: ZibElement | TextElement) => RichTextItem,
): RichText {
  return richText.map((item) => (isRichTextZibReferenceItem(item) || isRichTextTextItem(item) ? map(item) : item));
}

/**
 * References to the old Zib, and links to it, lead to the new one, which has taken over the aliases: those that show one go
 * on doing so. `aliasId` is for the others, in place of the new Zib's key.
 */
export function replaceZibWithOtherZib(
  richText: RichText,
  oldId: string,
  aliasId: string | undefined,
  newId: string,
): RichText {
  return remapZibReferencesAndInlineLinks(richText, (element) => {
    if (isRichTextZibReferenceItem(element) && element._id === oldId) {
      return { ...element, _id: newId, ...(aliasId && !element.aliasId && { aliasId }) };
    }
    const links = element[RichTextMark.INLINE_LINK] === oldId;
    return links ? { ...element, [RichTextMark.INLINE_LINK]: newId } : element;
  });
}

/** Puts a comma between references that directly follow each other. */
export function separateAdjacentReferences(richText: RichText): RichText;
export function separateAdjacentReferences(richText: RichText | null | undefined): RichText | undefined;
export function separateAdjacentReferences(richText: RichText | null | undefined): RichText | undefined {
  return richText?.flatMap((item, i) =>
    isRichTextZibReferenceItem(item) && isRichTextZibReferenceItem(richText[i - 1])
      ? [{ i: RichTextElementKind.TEXT, text: "," }, item]
      : [item],
  );
}
