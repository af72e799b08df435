import { untilNextCopy } from "../outline/pasting/line_clipboard.ts";

let running: AbortController | undefined;

/**
 * To be called in the event, with all that was copied. Other programs cannot find the images of a knowledge base, so the
 * same is copied once more with the images themselves, as soon as these are read.
 */
export async function copyImagesAlong(data: DataTransfer): Promise<void> {
  running?.abort();
  const entries = Object.fromEntries(data.types.map((type) => [type, data.getData(type)]));
  if (!entries["text/html"]?.includes("<img src=")) return;
  const copiedSince = untilNextCopy();
  running = copiedSince;
  await (await import("./image_copies.ts")).copyAgainWithImages(entries, copiedSince);
}
