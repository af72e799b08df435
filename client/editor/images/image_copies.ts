/*
 * Puts the images themselves into what was copied, in place of addresses that may mean nothing to
 * other programs. The copied HTML is parsed, embedImages swaps image addresses for data URLs, and
 * the changed entries are then copied a second time. If the copy is one lone image, copyAsImage
 * writes it as a PNG too.
 */
import { nameOfStoredFile, readStoredFile } from "#client/model/files/stored_files.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { RICH_TEXT_ATTRIBUTE } from "../line/input/clipboard.ts";
import { COPIED_LINES, COPIED_TABLE, copyByEvent } from "../outline/pasting/line_clipboard.ts";
import { pictureEditors } from "./needs.ts";

/** Beyond this, the clipboard would take seconds. No further image is read then. */
const MOST_BYTES = 30_000_000;

export async function copyAgainWithImages(
  entries: Record<string, string>,
  copiedSince: AbortController,
): Promise<void> {
  // The caller must have filled this entry. It is replaced below, while this constant keeps the
  // HTML as first copied.
  const html = entries["text/html"]!;
  const page = new DOMParser().parseFromString(html, "text/html");
  const file = await embedImages(page, entries[COPIED_LINES] ?? entries[COPIED_TABLE]);
  // Reading takes a while. An abort in the meantime ends the work before the clipboard is written.
  if (copiedSince.signal.aborted) return;
  copiedSince.abort();
  if (!file) return;
  entries["text/html"] = page.body.innerHTML;
  copyByEvent((data) => {
    for (const [type, text] of Object.entries(entries)) data.setData(type, text);
  });
  // The first HTML is tested, not the one with data URLs. The entries go along because writing to
  // the clipboard replaces what it held.
  if (isNothingElse(html)) await copyAsImage(file, entries);
}

/** Answers the first one. */
async function embedImages(page: Document, copiedLines = "[]"): Promise<Blob | undefined> {
  // The elements behind the pictures are JSON, in an attribute of the page or else in the copied
  // lines or table.
  const holder = page.querySelector(`[${RICH_TEXT_ATTRIBUTE}]`);
  const copied = JSON.parse(holder?.getAttribute(RICH_TEXT_ATTRIBUTE) ?? copiedLines);
  const elements = imagesIn(copied);
  let first: Blob | undefined;
  let bytes = 0;
  for (const image of page.querySelectorAll("img")) {
    const url = image.getAttribute("src")!;
    // Of two pictures with one address, the first takes the first element and the second the one
    // left over.
    const element = elements.find((each) => each.url === url);
    // The same one may follow, and show another part.
    if (element) elements.splice(elements.indexOf(element), 1);
    // A picture with a drawing is handled whatever its address. Without one, an address outside
    // the stored files stays as it is.
    const isDrawnOn = element?.drawingData ?? element?.drawing;
    if (!isDrawnOn && nameOfStoredFile(url) === undefined) continue;
    try {
      // Checked before reading, so the last image may exceed the limit: after 29 MB a file of 5 MB
      // is still embedded, and the next one throws.
      if (bytes > MOST_BYTES) throw new Error("The copied images are too large");
      const seen = isDrawnOn && (await (await pictureEditors().ink?.())?.seenImage(element!, currentKnowledgeBaseId()));
      // Its words are those of the whole image.
      if (seen) delete element!.textData;
      else if (nameOfStoredFile(url) === undefined) continue;
      const file = seen ? seen.file : await readStoredFile(url);
      bytes += file.size;
      image.src = await toDataUrl(file);
      first ??= file;
    } catch (error) {
      console.warn("An image was not copied along", error);
      // Elsewhere, all of it would be seen.
      if (isDrawnOn) image.removeAttribute("src");
    }
  }
  holder?.setAttribute(RICH_TEXT_ATTRIBUTE, JSON.stringify(copied));
  return first;
}

/** In the order in which they are shown. */
function imagesIn(copied: unknown): ImageElement[] {
  // Recursion keeps the order of arrays and object values, and does not look inside an image once
  // found.
  if (Array.isArray(copied)) return copied.flatMap(imagesIn);
  if (!isObjectLike(copied)) return [];
  return copied.i === RichTextElementKind.IMAGE
    ? [copied as unknown as ImageElement]
    : Object.values(copied).flatMap(imagesIn);
}

function isNothingElse(html: string): boolean {
  // Matches one image, alone or in a single span. Text or a second image beside it fails the test.
  return /^(<span [^>]*>)?<img [^>]*>(<\/span>)?$/.test(html);
}

/** For programs that take pictures and no pages. */
export async function copyAsImage(file: Blob, entries: Record<string, string> = {}): Promise<void> {
  try {
    const bitmap = await createImageBitmap(file);
    const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
    canvas.getContext("2d")!.drawImage(bitmap, 0, 0);
    // A JPEG, for example, is redrawn as a PNG, the image type that browsers accept for writing to
    // the clipboard.
    const png = file.type === "image/png" ? file : await canvas.convertToBlob({ type: "image/png" });
    await navigator.clipboard.write([new ClipboardItem({ ...entries, "image/png": png })]);
  } catch (error) {
    console.warn("An image could not be copied as such", error);
  }
}
