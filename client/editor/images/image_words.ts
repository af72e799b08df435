import { readStoredFile } from "#client/model/files/stored_files.ts";
import { failures } from "#client/runtime/needs.ts";
import { getPastedImageOCRWordsForSearch } from "#client/search/images/image_text.ts";
import { completeImage } from "./complete_image.ts";

/** Reads images of a line that are files of the knowledge base, and keeps their words with them: search finds the line by these. */
export async function keepImageWords(zibId: string, urls: readonly string[]): Promise<void> {
  for (const url of urls) {
    try {
      const image = await readStoredFile(url);
      // A drawing has no pixels to read.
      if (image.type === "image/svg+xml") continue;
      const words = await getPastedImageOCRWordsForSearch(image);
      if (words) await completeImage(zibId, url, (kept) => (kept.textData ? kept : { ...kept, textData: words }));
    } catch (error) {
      failures().report(error, "reading the words of an image");
    }
  }
}
