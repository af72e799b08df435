import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { DrawingElement, ImageElement, RichText, RichTextItem } from "#client/records/rich_text.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { openLines } from "../lines/needs.ts";
import { powerupSlotStoreKey } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { ZibObject } from "../zib/zib_object.ts";

/** What the editors of occlusions and drawings work on. */
export type Picture = ImageElement | DrawingElement;

export interface PicturePlace {
  field: "key" | "value" | "right_side_image";
  index: number;
}

const { Image } = BuiltInPowerupCode;
const ImageSlot = PowerupSlotCodes.Image.Image;
const { POWERUP_SLOTS } = ZibFieldKeys;

/** The image beside the text. Reactive for a Zib of a collection. */
export function imageSlotOfImagePowerup(zib: Pick<ZibDocument, typeof POWERUP_SLOTS>): RichText | undefined {
  if (zib instanceof ZibObject) dependOnFields(zib, POWERUP_SLOTS);
  return zib[POWERUP_SLOTS]?.[powerupSlotStoreKey(Image, ImageSlot)]?.v?.v ?? undefined;
}

/** The image beside the text, where the card of this cloze asks for a part of it. */
export const sideImageWithCloze = (zib: Pick<ZibDocument, typeof POWERUP_SLOTS>, clozeId: string): RichText =>
  imageSlotOfImagePowerup(zib)?.filter((item) => RichTextStore.clozeIdentifiersInText([item]).includes(clozeId)) ?? [];

/** The image that covers something under this cloze. */
export function placeOfOcclusion(zib: ZibObject, clozeId: string): PicturePlace | undefined {
  return placeWhere(
    zib,
    (item) => RichTextStore.isRichTextImageItem(item) && RichTextStore.imageElementHasClozeIdentifier(item, clozeId),
  );
}

/** The picture with this id, wherever others have moved it meanwhile. */
export function placeOfPicture(zib: ZibObject, imgId: string): PicturePlace | undefined {
  return placeWhere(zib, (item) => "imgId" in item && item.imgId === imgId);
}

/** A picture that may have no id yet, after as many of the same. */
export function placeOfImage(zib: ZibObject, picture: Picture, numBefore = 0): PicturePlace | undefined {
  const { i, imgId, url } = picture as ImageElement;
  const isIt = (item: Picture) => item.i === i && (item as ImageElement).url === url && item.imgId === imgId;
  return placesWhere(zib, isIt)[numBefore] ?? (imgId ? placeOfPicture(zib, imgId) : undefined);
}

const textsOf = (zib: ZibObject) => ({
  key: zib.key,
  value: zib.value,
  right_side_image: imageSlotOfImagePowerup(zib),
});
const isPicture = (item: RichTextItem): item is Picture =>
  RichTextStore.isRichTextImageItem(item) || RichTextStore.isRichTextDrawingItem(item);

export const picturesOf = (zib: ZibObject): Picture[] =>
  Object.values(textsOf(zib)).flatMap((text) => (text ?? []).filter(isPicture));

const placeWhere = (zib: ZibObject, isIt: (item: Picture) => boolean) => placesWhere(zib, isIt)[0];

function placesWhere(zib: ZibObject, isIt: (item: Picture) => boolean): PicturePlace[] {
  return Object.entries(textsOf(zib)).flatMap(([field, text]) =>
    (text ?? []).flatMap((item, index) =>
      isPicture(item) && isIt(item) ? [{ field: field as PicturePlace["field"], index }] : [],
    ),
  );
}

export function pictureAt(zib: ZibObject, { field, index }: PicturePlace): Picture | undefined {
  const text = field === "right_side_image" ? imageSlotOfImagePowerup(zib) : zib[field];
  return text?.[index] as Picture | undefined;
}

/**
 * Merges fields into the picture as it is now, one change after the other. It counts as the user's change of the line. Where
 * there is no picture any more, nothing happens.
 */
export function changePicture(
  zib: ZibObject,
  { field, index }: PicturePlace,
  change: (picture: Picture) => Partial<ImageElement> | Partial<DrawingElement>,
): Promise<void> {
  const before = pictureAt(zib, { field, index });
  const urlOf = (picture: Picture | undefined) => picture && "url" in picture && picture.url;
  const isIt = (item: RichTextItem | undefined): item is Picture =>
    item !== undefined &&
    isPicture(item) &&
    item.imgId === before?.imgId &&
    (!!item.imgId || urlOf(item) === urlOf(before));
  const changed = (text: RichText) => {
    // What is typed in front of it may not be written yet, and others may delete the picture before it.
    const at = isIt(text[index]) ? index : text.findIndex(isIt);
    const item = text[at];
    return isIt(item) ? text.with(at, inTodaysForm({ ...item, ...change(item) } as Picture)) : text;
  };
  return withLock(`changePicture:${zib.owner}:${zib._id}`, async () => {
    if (field !== "right_side_image") {
      return openLines().rewrite(zib, (line) => ({ ...line, ...(line[field] && { [field]: changed(line[field]) }) }));
    }
    const image = imageSlotOfImagePowerup(zib);
    if (image) await zib.setPowerupProperty(Image, ImageSlot, changed(image));
  });
}

function inTodaysForm(picture: Picture): Picture {
  const named = { ...picture, imgId: picture.imgId || `p_${generateId()}` };
  if (RichTextStore.isRichTextDrawingItem(named) && named.state && named.drawing) {
    const { state, ...drawing } = named;
    return drawing;
  }
  if (!RichTextStore.isRichTextImageItem(named) || !named.blocks || !named.drawingData?.items?.length) return named;
  const { blocks, ...image } = named;
  return { ...image, legacyBlocksBackup: named.legacyBlocksBackup ?? blocks };
}
