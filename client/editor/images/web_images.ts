import { keepWebImage } from "#client/model/files/stored_images.ts";
import { failures } from "#client/runtime/needs.ts";
import { completeImage } from "./complete_image.ts";
import { keepImageWords } from "./image_words.ts";

let last: Promise<void> = Promise.resolve();

/** Brings images of web pages into the knowledge base, one after the other. The line shows them from there from then on. */
export function keepWebImages(zibId: string, urls: readonly string[]): Promise<void> {
  last = last.then(() => keep(zibId, urls)).catch((error) => failures().report(error, "keeping images of a page"));
  return last;
}

async function keep(zibId: string, urls: readonly string[]): Promise<void> {
  const files: string[] = [];
  for (const url of urls) {
    const kept = await keepWebImage(url);
    if (!kept) continue;
    files.push(kept);
    await completeImage(zibId, url, (image) => ({ ...image, url: kept }));
  }
  void keepImageWords(zibId, files);
}
