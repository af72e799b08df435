import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { coverItemsOfDocument } from "./cover_areas.ts";
import { imageSlotOfImagePowerup } from "./pictures.ts";

const { HandwrittenDocument, UploadedFile } = BuiltInPowerupCode;

/** The clozes of the covered parts of a handwritten document or a PDF. These always lie on the document itself. Reactive. */
export function coverClozeIds(zib: ZibObject): string[] {
  if (!zib.hasPowerup(HandwrittenDocument) && !zib.hasPowerup(UploadedFile)) return [];
  dependOnFields(zib, ZibFieldKeys.DRAWING);
  return [
    ...new Set(coverItemsOfDocument(zib).flatMap((item) => (item.deletedAt ? [] : (item.occlusionCard?.cId ?? [])))),
  ];
}

/** All that the note's cards may ask for besides its sides: words, and covered parts of what stands in its text, beside it or on it. Reactive. */
export function clozeIdsOfZib(zib: ZibObject): string[] {
  const texts = [...(zib.key ?? []), ...(zib.value ?? []), ...(imageSlotOfImagePowerup(zib) ?? [])];
  return [...new Set([...clozeIdentifiersInText(texts), ...coverClozeIds(zib)])];
}
