import type { ImageElement } from "#client/records/rich_text.ts";
import { ipcFetchHttpFile } from "#client/runtime/window/desktop_host.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { filesElsewhere } from "../needs.ts";
import { extensionOf } from "./file_types.ts";
import { nameOfStoredFile, readFileAt, saveFile } from "./stored_files.ts";

export function isSupportedImage({ type }: Blob): boolean {
  return type.startsWith("image/") && extensionOf(type) !== undefined;
}

/** Answers the address to store in a text. */
export async function saveImage(image: Blob, knowledgeBaseId?: string): Promise<string> {
  if (!isSupportedImage(image)) throw new Error(`Not a supported image: ${image.type}`);
  return saveFile(image, undefined, knowledgeBaseId);
}

/** An image that came as data in its address would make its note huge. What cannot be read stays as it is. */
export async function keepImageData(element: ImageElement, knowledgeBaseId?: string): Promise<ImageElement> {
  if (!element.url.startsWith("data:")) return element;
  try {
    return { ...element, url: await saveImage(blobOfDataAddress(element.url), knowledgeBaseId) };
  } catch (error) {
    console.warn("An image could not be kept as a file", error);
    return element;
  }
}

/** Brings the image of a web page, or of another knowledge base, into this one. Nothing when that fails: it stays there. */
export async function keepWebImage(url: string, knowledgeBaseId?: string): Promise<string | undefined> {
  try {
    const [, file] = /^local:\/\/(.+)$/.exec(url) ?? [];
    if (file) return await saveImage(await readFileAt(decodeURIComponent(file)), knowledgeBaseId);
    const { data, contentType } = await ipcFetchHttpFile(url);
    const image = new Blob([data as Uint8Array<ArrayBuffer>], { type: contentType.split(";")[0].trim().toLowerCase() });
    return await saveImage(image, knowledgeBaseId);
  } catch {
    return undefined;
  }
}

/** For an `img` that could not be loaded: its file may be on another device of the user's, or on its way from there. */
export async function bringImageFile(image: HTMLImageElement, url: string, knowledgeBaseId?: string): Promise<void> {
  // One that is here and cannot be shown would be tried for ever.
  if (image.dataset.brought === url || nameOfStoredFile(url) === undefined) return;
  image.dataset.brought = url;
  const owner = knowledgeBaseId ?? currentKnowledgeBaseId();
  const failed = image.src;
  const { fetch } = filesElsewhere();
  if (!(await fetch(url, owner)) && !(await fetch(url, owner, { mayBeOnItsWay: true }))) return;
  // Another image may be shown there by now.
  if (image.src === failed) image.src = failed;
}

export function blobOfDataAddress(url: string): Blob {
  const [, type = "", encoding, data] = /^data:([^;,]*)[^,]*?(;base64)?,(.*)$/is.exec(url) ?? [];
  const content = encoding ? Uint8Array.from(atob(data), (byte) => byte.charCodeAt(0)) : decodeURIComponent(data ?? "");
  return new Blob([content], { type: type.toLowerCase() });
}
