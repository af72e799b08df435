import { findZibThisWasMergedInto } from "#client/model/merging/merge_history.ts";
import { changePicture, imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ImageElement, RichTextItem } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { completeZibText, withElements } from "../line/zib_text_cache.ts";

/**
 * Writes into a line, or into the image beside it, what has become known of an image since it came there. Nobody has done this, so
 * nobody takes it back.
 */
export async function completeImage(
  zibId: string,
  url: string,
  complete: (image: ImageElement) => ImageElement,
): Promise<void> {
  const owner = currentKnowledgeBaseId();
  const find = (id: string) => getZibCollection(owner).findOne(id, { reactive: false });
  // It may have been joined with another line.
  const lineId = find(zibId) ? zibId : ((await findZibThisWasMergedInto(zibId, owner)) ?? zibId);
  const isIt = (item: RichTextItem): item is ImageElement => isRichTextImageItem(item) && item.url === url;
  await completeZibText(lineId, (text) =>
    withElements(text, (element) => (isIt(element) ? complete(element) : element)),
  );
  const zib = find(lineId);
  const index = (zib && imageSlotOfImagePowerup(zib))?.findIndex(isIt) ?? -1;
  if (!zib || index < 0) return;
  await writeGuarantee("completeSidePicture", { pauseUndoRedo: true }, () =>
    changePicture(zib, { field: "right_side_image", index }, (image) => complete(image as ImageElement)),
  );
}
