/*
 * Moves an image from the text of a line into the slot for the image beside it. The user is asked
 * first if that slot is taken; then the text and the slot are changed under one write guarantee.
 * The asking also works on its own, for callers that fill the slot in another way.
 */
import { type LineText, openLines } from "#client/model/lines/needs.ts";
import { imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { ImageElement, RichTextItem } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import type { LineImage } from "./image_actions.ts";

const findZib = (zibId: string) => getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);

/** An image of a text becomes the one beside it. */
export async function moveToSide(zibId: string, { element, numSameBefore }: LineImage): Promise<void> {
  // The slot stores the image without these two fields.
  const { elementId: _, percent: __, ...image } = element as ImageElement & { elementId: string };
  if (!(await mayReplaceSideImage(zibId))) return;
  await writeGuarantee("moveImageToSide", async () => {
    // Looked up again, because the question may have stood open for a while and the line may be
    // gone by now.
    const zib = await findZib(zibId);
    if (!zib) return;
    await openLines().rewrite(zib, (text) => withoutImage(text, image, numSameBefore));
    await zib.setPowerupProperty(BuiltInPowerupCode.Image, PowerupSlotCodes.Image.Image, [image]);
  });
}

/** A note has one image at its side. */
export async function mayReplaceSideImage(zibId: string): Promise<boolean> {
  const zib = await findZib(zibId);
  // An image with an empty address doesn't count as one, so it is replaced without a question.
  const hasOne = zib && imageSlotOfImagePowerup(zib)?.some((item) => isRichTextImageItem(item) && item.url !== "");
  const question = translate("Do you want to replace the existing right side image?");
  return !hasOne || confirmUser(question, { acceptButtonLabel: translate("Replace Image") });
}

/**
 * The key is filtered before the value and both share one countdown. With `numBefore` 1 and a copy
 * in each, the one in the key lowers it to 0 and stays, and the one in the value goes. Later
 * copies meet a negative number and stay.
 */
function withoutImage({ key, value }: LineText, { imgId, url }: ImageElement, numBefore: number): LineText {
  let before = numBefore;
  const isOther = (item: RichTextItem) =>
    !isRichTextImageItem(item) || item.url !== url || item.imgId !== imgId || before-- !== 0;
  return { key: key.filter(isOther), ...(value && { value: value.filter(isOther) }) };
}
