/*
 * Sets, resizes, replaces and removes the image that a note has beside its text, and builds the
 * menu for it. Changes wait their turn in outline.writes or under a write guarantee, so they look
 * up the note by its id once they run and do nothing if it is gone. An image from the web is
 * stored with its own address first, and a second write puts in the address of the kept copy.
 */
import { keepWebImage } from "#client/model/files/stored_images.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { changePicture, imageSlotOfImagePowerup, type Picture, placeOfImage } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { DownloadIcon, ExpandIcon, ImageTwoIcon, TextDocumentIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CommandLookup } from "../../commands/command_lookup.ts";
import { LineImage } from "../../images/image_actions.ts";
import { imageSizeBeforeCrop } from "../../images/image_element.ts";
import { keepImageFiles } from "../../images/image_files.ts";
import { conversionOf, creditOf, downloadImage, drawingOn, showLarge } from "../../images/image_menu.tsx";
import { askForImages } from "../../images/image_question.tsx";
import { mayReplaceSideImage, moveToSide } from "../../images/move_to_side.ts";
import type { LinearItem } from "../../line/items/items.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";

const { Image } = BuiltInPowerupCode;
const ImageSlot = PowerupSlotCodes.Image.Image;
/**
 * In pixels, for the longer side of a resized image before its crop is taken into account.
 */
const LONGEST_SIDE = 1000;

/** The selected image of the line, or its only one. Where it has none, the user names one. */
export async function addSideImage({ line, nodes: [node], outline, textElement }: CommandLookup): Promise<void> {
  if (!outline || !node || !textElement) return;
  const isImage = (item: LinearItem) => item.i === RichTextElementKind.IMAGE;
  const images = line?.core.text.filter(isImage) ?? [];
  // A selected image wins over the count. With two images and none selected this stays undefined,
  // and the user is asked to select one instead of getting the first.
  const image = line?.commands.selectedItems.find(isImage) ?? (images.length === 1 ? images[0] : undefined);
  if (line && image) await moveToSide(node.zibId, new LineImage(line, image.elementId));
  else if (images.length > 1) toast.info(translate("Select an image to convert."));
  else if (await mayReplaceSideImage(node.zibId))
    await chooseSideImage(outline, node.zibId, textElement.getBoundingClientRect());
}

/** Lets the user name the image. It takes the place of the one that is there. */
export async function chooseSideImage(
  outline: HierarchyEditorTreeController,
  zibId: string,
  anchor: DOMRect,
): Promise<void> {
  const initialWikiImage = FastSession.lastUsedAutoSuggestedWikiImage.getNonReactive() ?? undefined;
  const chosen = await askForImages(anchor, { initialWikiImage });
  if (!chosen) return;
  // Of several files only the first is kept. If keeping it yields nothing, the image is undefined
  // and the next line ends the call before anything is written.
  const image = "image" in chosen ? chosen.image : (await keepImageFiles(chosen.files.slice(0, 1)))[0];
  if (!image) return;
  // Takes percent out of what is stored, while the image itself stays whole for the search in
  // keepSideImage.
  const { percent: _, ...sized } = image;
  await outline.writes.add("setSideImage", async () => {
    await findZib(outline, zibId)?.setPowerupProperty(Image, ImageSlot, [sized]);
  });
  // Not awaited: the caller goes on as soon as the image is set, while the copy is still being
  // made. Addresses of other schemes are left as they are.
  if (/^https?:/i.test(image.url)) void keepSideImage(outline, zibId, image);
}

/** The same picture may stand in the line as well. */
const numSameInText = ({ key, value }: ZibObject, { imgId, url }: ImageElement): number =>
  [...(key ?? []), ...(value ?? [])].filter(
    (item) => isRichTextImageItem(item) && item.url === url && item.imgId === imgId,
  ).length;

/** One from the web is shown from there at first. */
async function keepSideImage(
  outline: HierarchyEditorTreeController,
  zibId: string,
  image: ImageElement,
): Promise<void> {
  // The copy is made before the write begins, so the write guarantee spans only the change of the
  // address.
  const url = await keepWebImage(image.url);
  if (!url) return;
  await writeGuarantee("keepSideImage", { pauseUndoRedo: true }, async () => {
    const zib = findZib(outline, zibId);
    // Searched for only now, with a fresh count of the same pictures in the text, because the note
    // may have changed while the copy was made. Without a place nothing is written.
    const place = zib && placeOfImage(zib, image, numSameInText(zib, image));
    if (place) await changePicture(zib, place, () => ({ url }));
  });
}

export async function resizeSideImage(
  outline: HierarchyEditorTreeController,
  zibId: string,
  width: number,
  height: number,
): Promise<void> {
  // Put as a negation so that NaN is refused too, which a host measured as 0 by 0 would give for
  // the height.
  if (!(width > 0 && height > 0)) return;
  // Shrinks but never enlarges: 2000 by 1000 gives 0.5 and so 1000 by 500, while 200 by 100 would
  // give 10 and is held at 1.
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  const resized = (image: Picture) => {
    const before = imageSizeBeforeCrop(image as ImageElement, width * scale, height * scale);
    return { width: Math.round(before.width!), height: Math.round(before.height!), percent: undefined };
  };
  await outline.writes.add("resizeSideImage", async () => {
    const zib = findZib(outline, zibId);
    // Counted in the whole slot, with any strings in it, because changePicture takes the index in
    // that list. It is undefined without a note or slot, and -1 where the slot has no image.
    const index = (zib && imageSlotOfImagePowerup(zib))?.findIndex(
      (item) => typeof item === "object" && item.i === "i",
    );
    if (zib && index !== undefined && index >= 0) {
      await changePicture(zib, { field: "right_side_image", index }, resized);
    }
  });
}

export function showSideImageMenu(
  outline: HierarchyEditorTreeController,
  zibId: string,
  image: ImageElement,
  anchor: PopupAnchor,
): void {
  // Finds the note again as the write runs, since the menu may have stood open for a while. The
  // note found below serves only for counting.
  const write = (name: string, change: (zib: ZibObject) => Promise<unknown>) =>
    void outline.writes.add(name, async () => {
      const zib = findZib(outline, zibId);
      if (zib) await change(zib);
    });
  const zib = findZib(outline, zibId);
  // A menu may have been opened at a point.
  const { x = 0, y = 0 } = anchor && "x" in anchor ? anchor : {};
  // Measured while the menu opens, so replacing does not depend on the anchor being there later. A
  // point becomes a rectangle without size, and a missing anchor ends up at 0, 0.
  const place = anchor && "getBoundingClientRect" in anchor ? anchor.getBoundingClientRect() : new DOMRect(x, y);
  // Put off to a later task, so that the handling of the menu's click is over before the question
  // for the new image opens.
  const replace = () => setTimeout(() => void chooseSideImage(outline, zibId, place));
  // Counted as the menu opens and handed on with the image, as the same picture may stand in the
  // text too. Undefined if the note was not found.
  const numSameBefore = zib && numSameInText(zib, image);
  const changes = [
    ...drawingOn(zibId, image, { numSameBefore }),
    ...conversionOf(zibId, image, numSameBefore),
    "divider" as const,
    { label: translate("Replace Image"), artwork: ImageTwoIcon, action: replace },
    {
      label: translate("Turn it back into a normal image"),
      artwork: TextDocumentIcon,
      action: () => write("moveSideImageIntoText", (zib) => moveIntoText(zib, image)),
    },
    {
      label: translate("Delete Image"),
      artwork: TrashIcon,
      action: () => write("removeSideImage", (zib) => zib.removePowerupByCode(Image)),
    },
  ];
  // Readers get only what changes nothing: opening, downloading and the credit.
  showMenu(anchor, [
    { label: translate("Open Image in Popup"), artwork: ExpandIcon, action: () => showLarge(image) },
    { label: translate("Download Image"), artwork: DownloadIcon, action: () => void downloadImage(image) },
    ...(outline.readOnly ? [] : changes),
    ...creditOf(image),
  ]);
}

/** At the end of the line. All that belongs to it goes along, such as the cards that ask for parts of it. */
async function moveIntoText(zib: ZibObject, image: ImageElement): Promise<void> {
  // The image goes to the end of the value if there is one, else to the end of the key. An empty
  // list counts as a value too, so the image then stands alone in it.
  await openLines().rewrite(zib, ({ key, value }) =>
    value ? { key, value: [...value, image] } : { key: [...key, image] },
  );
  // Comes after the rewrite: if that fails, the image is still beside the text and not lost.
  await zib.removePowerupByCode(Image);
}
