import type { ImageElement } from "#client/records/rich_text.ts";
import { ipcExists, ipcFetchHttpFile, ipcMkdir, ipcReadFile, ipcWriteFile } from "#client/runtime/desktop_host.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { getLocalKnowledgeBaseDirectory } from "#client/storage/ids/knowledge_base_folder.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { toServedAddress } from "#libs/shared/page_bridge.ts";

/** Stands in stored addresses for the `files` folder of the knowledge base, wherever that lies. */
export const LOCAL_FILE_PLACEHOLDER = "%LOCAL_FILE%";

const extensionByType = new Map([
  ["image/png", "png"],
  ["image/jpeg", "jpg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["image/avif", "avif"],
  ["image/bmp", "bmp"],
  ["image/svg+xml", "svg"],
]);

export function isSupportedImage({ type }: Blob): boolean {
  return extensionByType.has(type);
}

/** Where a page finds the image that a text names. */
export function addressOfImage(url: string, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): string {
  const address = hostAddressOfImage(url, knowledgeBaseId);
  return address && toServedAddress(address);
}

/** The same for the main process. Empty for a name that no file can have. */
export function hostAddressOfImage(url: string, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): string {
  const name = nameOfStoredFile(url);
  if (name === undefined) return url;
  const file = pathOfFile(name, knowledgeBaseId);
  return file ? `local://${encodeURIComponent(file)}` : "";
}

/** The name of a file of the knowledge base; nothing for an address elsewhere. */
export function nameOfStoredFile(url: string): string | undefined {
  return url.startsWith(LOCAL_FILE_PLACEHOLDER) ? url.slice(LOCAL_FILE_PLACEHOLDER.length) : undefined;
}

/** Writes the image to a file of its own. Answers the address to store in a text, which so never names a file that is not there. */
export async function saveImage(image: Blob, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): Promise<string> {
  if (!isSupportedImage(image)) throw new Error(`Not a supported image: ${image.type}`);
  const name = `${generateId()}.${extensionByType.get(image.type)}`;
  const file = pathOfFile(name, knowledgeBaseId);
  if (!file) throw new Error("The knowledge base has no folder for files");
  const folder = file.slice(0, -name.length - 1);
  if (!(await ipcExists(folder))) await ipcMkdir(folder, { recursive: true });
  await ipcWriteFile(file, image);
  return LOCAL_FILE_PLACEHOLDER + name;
}

/** Of an address that is stored in a text. */
export async function readImage(url: string): Promise<Blob> {
  const file = pathOfFile(nameOfStoredFile(url) ?? "", CURRENT_KNOWLEDGE_BASE);
  if (!file) throw new Error(`Not a file of the knowledge base: ${url}`);
  return readImageFile(file);
}

async function readImageFile(file: string): Promise<Blob> {
  const [type] = [...extensionByType].find(([, extension]) => file.endsWith(`.${extension}`)) ?? [];
  return new Blob([(await ipcReadFile(file)) as Uint8Array<ArrayBuffer>], { type });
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
    if (file) return await saveImage(await readImageFile(decodeURIComponent(file)), knowledgeBaseId);
    const { data, contentType } = await ipcFetchHttpFile(url);
    const image = new Blob([data as Uint8Array<ArrayBuffer>], { type: contentType.split(";")[0].trim().toLowerCase() });
    return await saveImage(image, knowledgeBaseId);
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
