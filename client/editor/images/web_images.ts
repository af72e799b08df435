import { RichTextElementKind } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { remapElements } from "../line/zib_text_cache.ts";
import { keepImageWords } from "./image_words.ts";
import { keepWebImage } from "./stored_images.ts";

let last: Promise<void> = Promise.resolve();

/** Brings images of web pages into the knowledge base, one after the other. The line shows them from there from then on. */
export function keepWebImages(zibId: string, urls: readonly string[]): Promise<void> {
  last = last.then(() => keep(zibId, urls)).catch((error) => failures().report(error, "keeping images of a page"));
  return last;
}

async function keep(zibId: string, urls: readonly string[]): Promise<void> {
  const files: string[] = [];
  await waitUntilFinishedAllWriteGuarantees("keepWebImages");
  for (const url of urls) {
    const kept = await keepWebImage(url);
    if (!kept) continue;
    files.push(kept);
    // Nobody has done this, so nobody takes it back.
    await writeGuarantee("keepWebImages", { pauseUndoRedo: true }, () =>
      remapElements(zibId, (element) =>
        element.i === RichTextElementKind.IMAGE && element.url === url ? { ...element, url: kept } : element,
      ),
    );
  }
  void keepImageWords(zibId, files);
}
