import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { failures } from "#client/runtime/needs.ts";
import { getPastedImageOCRWordsForSearch } from "#client/search/images/image_text.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { remapElements } from "../line/zib_text_cache.ts";
import { readImage } from "./stored_images.ts";

/** Reads images of a line that are files of the knowledge base, and keeps their words with them: search finds the line by these. */
export async function keepImageWords(zibId: string, urls: readonly string[]): Promise<void> {
  for (const url of urls) {
    try {
      const image = await readImage(url);
      // A drawing has no pixels to read.
      if (image.type === "image/svg+xml") continue;
      const words = await getPastedImageOCRWordsForSearch(image);
      if (words) await write(zibId, url, words);
    } catch (error) {
      failures().report(error, "reading the words of an image");
    }
  }
}

async function write(zibId: string, url: string, textData: string): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("keepImageWords");
  // Nobody has done this, so nobody takes it back.
  await writeGuarantee("keepImageWords", { pauseUndoRedo: true }, () =>
    remapElements(zibId, (element) =>
      isRichTextImageItem(element) && element.url === url && !element.textData ? { ...element, textData } : element,
    ),
  );
}
