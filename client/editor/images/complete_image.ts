import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { remapElements } from "../line/zib_text_cache.ts";

/** Writes into a line what has become known of an image since it came there. Nobody has done this, so nobody takes it back. */
export async function completeImage(
  zibId: string,
  url: string,
  complete: (image: ImageElement) => ImageElement,
): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("completeImage");
  await writeGuarantee("completeImage", { pauseUndoRedo: true }, () =>
    remapElements(zibId, (element) =>
      isRichTextImageItem(element) && element.url === url ? complete(element) : element,
    ),
  );
}
