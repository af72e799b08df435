import { type RichText, RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import type { LineText } from "../needs.ts";

/** Whether a pasted text names notes that must be found first, or carries whole images in their addresses. */
export function hasUnsettledParts({ key, value }: LineText): boolean {
  return key.some(isUnsettled) || value?.some(isUnsettled) === true;
}

export function isUnsettledText(richText: RichText): boolean {
  return richText.some(isUnsettled);
}

function isUnsettled(item: RichTextItem): boolean {
  if (typeof item === "string") return false;
  return "refersTo" in item || (item.i === RichTextElementKind.IMAGE && item.url.startsWith("data:"));
}
