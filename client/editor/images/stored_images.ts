import type { ImageElement } from "#client/records/rich_text.ts";
import { ipcExists, ipcFetchHttpFile, ipcMkdir, ipcWriteFile } from "#client/runtime/desktop_host.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { getLocalKnowledgeBaseDirectory } from "#client/storage/ids/knowledge_base_folder.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { toServedAddress } from "#libs/shared/page_bridge.ts";

/** Stands in stored addresses for the `files` folder of the knowledge base, wherever that lies. */
export const LOCAL_FILE_PLACEHOLDER = "%LOCAL_FILE%";

const extensionByType: Readonly<Record<string, string>> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/avif": "avif",
  "image/bmp": "bmp",
  "image/svg+xml": "svg",
};

export function isSupportedImage({ type }: Blob): boolean {
  return type in extensionByType;
}

/** Where a page finds the image that a text names. */
export function addressOfImage(url: string, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): string {
  if (!url.startsWith(LOCAL_FILE_PLACEHOLDER)) return toServedAddress(url);
  const unsaved = shownWhileSaving.get(url);
  if (unsaved) return unsaved;
  const file = pathOfFile(url.slice(LOCAL_FILE_PLACEHOLDER.length), knowledgeBaseId);
  return file ? toServedAddress(`local://${encodeURIComponent(file)}`) : "";
}

/** The name of a file of the knowledge base; nothing for an address elsewhere. */
export function nameOfStoredFile(url: string): string | undefined {
  return url.startsWith(LOCAL_FILE_PLACEHOLDER) ? url.slice(LOCAL_FILE_PLACEHOLDER.length) : undefined;
}

/** What is being written can be shown already. */
const shownWhileSaving = new Map<string, string>();

export interface SavingImage {
  /** To be stored in a text: it stays the same. */
  url: string;
  saved: Promise<void>;
}

/** Writes the image to a file of its own. */
export function saveImage(image: Blob, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): SavingImage {
  const name = `${generateId()}.${extensionByType[image.type]}`;
  const url = LOCAL_FILE_PLACEHOLDER + name;
  if (typeof window !== "undefined") shownWhileSaving.set(url, URL.createObjectURL(image));
  return { url, saved: writeFile(name, image, knowledgeBaseId) };
}

async function writeFile(name: string, image: Blob, knowledgeBaseId: string): Promise<void> {
  if (!isSupportedImage(image)) throw new Error(`Not a supported image: ${image.type}`);
  const file = pathOfFile(name, knowledgeBaseId);
  if (!file) throw new Error("The knowledge base has no folder for files");
  const folder = file.slice(0, -name.length - 1);
  if (!(await ipcExists(folder))) await ipcMkdir(folder, { recursive: true });
  await ipcWriteFile(file, image);
  shownWhileSaving.delete(LOCAL_FILE_PLACEHOLDER + name);
}

/** An image that came as data in its address would make its note huge. What cannot be read stays as it is. */
export async function keepImageData(element: ImageElement, knowledgeBaseId?: string): Promise<ImageElement> {
  if (!element.url.startsWith("data:")) return element;
  try {
    const { url, saved } = saveImage(blobOfDataAddress(element.url), knowledgeBaseId);
    await saved;
    return { ...element, url };
  } catch (error) {
    console.warn("An image could not be kept as a file", error);
    return element;
  }
}

/** Brings the image of a web page into the knowledge base. Nothing when that fails: the page keeps it. */
export async function keepWebImage(url: string, knowledgeBaseId?: string): Promise<string | undefined> {
  try {
    const { data, contentType } = await ipcFetchHttpFile(url);
    const image = new Blob([data as Uint8Array<ArrayBuffer>], { type: contentType.split(";")[0].trim().toLowerCase() });
    if (!isSupportedImage(image)) return undefined;
    const kept = saveImage(image, knowledgeBaseId);
    await kept.saved;
    return kept.url;
  } catch {
    return undefined;
  }
}

function pathOfFile(name: string, knowledgeBaseId: string): string | undefined {
  const folder = getLocalKnowledgeBaseDirectory(knowledgeBaseId);
  const isPlainName = name !== "" && name !== "." && name !== ".." && !/[\\/]/.test(name);
  return folder && isPlainName ? [folder, "files", name].join(desktopFolders().separator) : undefined;
}

function blobOfDataAddress(url: string): Blob {
  const [, type = "", encoding, data] = /^data:([^;,]*)[^,]*?(;base64)?,(.*)$/s.exec(url) ?? [];
  const content = encoding ? Uint8Array.from(atob(data), (byte) => byte.charCodeAt(0)) : decodeURIComponent(data ?? "");
  return new Blob([content], { type: type.toLowerCase() });
}
