import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { imageSlotOfImagePowerup } from "./pictures.ts";

const { HandwrittenDocument, UploadedFile } = BuiltInPowerupCode;

/** With the covers of a handwritten document or a PDF: these always lie on the document itself. */
export const coverItemsOfDocument = (zib: Pick<ZibDocument, typeof ZibFieldKeys.DRAWING>): readonly DrawingItem[] =>
  Object.values(zib[ZibFieldKeys.DRAWING] ?? {}).flatMap((entry) => entry?.i ?? []);

/** The clozes of the covered parts of a handwritten document or a PDF. Reactive. */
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
