import { LOCAL_FILE_PLACEHOLDER, readStoredFile } from "#client/model/files/stored_files.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";

/** Beyond this, the clipboard would take seconds. */
const MOST_BYTES = 30_000_000;
const storedImages = new RegExp(`(?<=<img src=")${LOCAL_FILE_PLACEHOLDER}[^"]+`, "g");

/**
 * To be called in the event, with all that was copied. Other programs cannot find the images of a knowledge base, so the
 * same is copied once more with the images themselves, as soon as these are read.
 */
export async function copyImagesAlong(data: DataTransfer): Promise<void> {
  const entries = Object.fromEntries(data.types.map((type) => [type, data.getData(type)]));
  const html = entries["text/html"] ?? "";
  const urls = [...new Set(html.match(storedImages))];
  if (urls.length === 0) return;
  const copiedSince = new AbortController();
  const { signal } = copiedSince;
  for (const type of ["copy", "cut"])
    addEventListener(type, () => copiedSince.abort(), { capture: true, once: true, signal });
  const images = await readImages(urls);
  if (signal.aborted) return;
  copiedSince.abort();
  if (images.size === 0) return;
  entries["text/html"] = html.replace(storedImages, (url) => images.get(url)?.address ?? url);
  copyEntries(entries);
  const [image] = images.values();
  if (image && isNothingElse(html)) await copyAsImage(image.file, entries);
}

interface ReadImage {
  file: Blob;
  /** That holds the image itself. */
  address: string;
}

async function readImages(urls: readonly string[]): Promise<Map<string, ReadImage>> {
  const images = new Map<string, ReadImage>();
  let bytes = 0;
  for (const url of urls) {
    const file = await readStoredFile(url).catch(() => undefined);
    bytes += file?.size ?? 0;
    if (bytes > MOST_BYTES) break;
    if (file) images.set(url, { file, address: await toDataUrl(file) });
  }
  return images;
}

/** Only an event can write entries of own kinds. Nobody else hears of this one: for them nothing was copied. */
function copyEntries(entries: Record<string, string>): void {
  const write = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    for (const [type, text] of Object.entries(entries)) event.clipboardData?.setData(type, text);
  };
  addEventListener("copy", write, { capture: true });
  document.execCommand("copy");
  removeEventListener("copy", write, { capture: true });
}

function isNothingElse(html: string): boolean {
  return /^(<span [^>]*>)?<img [^>]*>(<\/span>)?$/.test(html);
}

/** For programs that take pictures and no pages. */
export async function copyAsImage(file: Blob, entries: Record<string, string> = {}): Promise<void> {
  try {
    const bitmap = await createImageBitmap(file);
    const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
    canvas.getContext("2d")!.drawImage(bitmap, 0, 0);
    const png = file.type === "image/png" ? file : await canvas.convertToBlob({ type: "image/png" });
    await navigator.clipboard.write([new ClipboardItem({ ...entries, "image/png": png })]);
  } catch (error) {
    console.warn("An image could not be copied as such", error);
  }
}
