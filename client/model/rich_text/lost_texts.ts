import type { StoredDocument } from "#client/records/document_fields.ts";
import { type RichText, RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

/**
 * Some stored texts have lost the content of an item, through faults of older versions, imports or plugins. One such note
 * would keep a whole document, or the graph of all notes, from being shown.
 */
export function mendLostTexts(document: StoredDocument): void {
  for (const field of [ZibFieldKeys.KEY, ZibFieldKeys.VALUE]) {
    const text: unknown = document[field];
    if (text === undefined || text === null) continue;
    if (!Array.isArray(text)) document[field] = typeof text === "string" ? [text] : [];
    else if (!text.every(isWhole)) document[field] = text.filter(isWhole) satisfies RichText;
  }
}

function isWhole(item: any): item is RichTextItem {
  if (typeof item === "string") return true;
  if (typeof item?.i !== "string") return false;
  return item.i !== RichTextElementKind.TEXT || typeof item.text === "string";
}
