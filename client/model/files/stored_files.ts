import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { joinedBytes } from "#client/runtime/values/joined_bytes.ts";
import {
  ipcExists,
  ipcReadDir,
  ipcReadFile,
  ipcRemoveFile,
  ipcRenameFile,
  ipcWriteFile,
  ipcWriteFilePart,
} from "#client/runtime/window/desktop_host.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { getLocalKnowledgeBaseDirectory } from "#client/storage/ids/knowledge_base_folder.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { UNFINISHED_SUFFIX } from "#libs/shared/ipc_channels.ts";
import { toServedAddress } from "#libs/shared/page_bridge.ts";
import { filesElsewhere } from "../needs.ts";
import { extensionOf, typeOfExtension } from "./file_types.ts";

/** Stands in stored addresses for the `files` folder of the knowledge base, wherever that lies. */
export const LOCAL_FILE_PLACEHOLDER = "%LOCAL_FILE%";

/** Larger files go to the disk in parts of this size, so that no message holds a whole film. */
const FILE_PART_BYTES = 16 * 2 ** 20;

/** Told once all of a file is written. Who lets one grow tells it at its end. */
export const fileKept = new EventHub<{ url: string; knowledgeBaseId: string }>("fileKept");

/** Where a page finds the file that a note names. */
export function addressOfFile(url: string, knowledgeBaseId = currentKnowledgeBaseId()): string {
  const address = hostAddressOfFile(url, knowledgeBaseId);
  return address && toServedAddress(address);
}

/** The same for the main process. Empty for a name that no file can have. */
export function hostAddressOfFile(url: string, knowledgeBaseId = currentKnowledgeBaseId()): string {
  const name = nameOfStoredFile(url);
  if (name === undefined) return url;
  const file = pathOfFileNamed(name, knowledgeBaseId);
  return file ? `local://${encodeURIComponent(file)}` : "";
}

/** The file beside a recorded sound that has what was said in it. No note names it. */
export const wordsFileOf = (soundFileName: string): string => `${soundFileName.replace(/\.\w+$/, "")}-words.json`;

/** The name of a file of the knowledge base; nothing for an address elsewhere. */
export function nameOfStoredFile(url: string): string | undefined {
  return url.startsWith(LOCAL_FILE_PLACEHOLDER) ? url.slice(LOCAL_FILE_PLACEHOLDER.length) : undefined;
}

/**
 * Writes the content to a file of its own. Answers the address to store in a note, which so never names a file that is not
 * there. The file's readable name belongs into the note: two files "slides.pdf" would otherwise be one.
 */
export async function saveFile(
  content: Blob,
  extension = extensionOf(content.type),
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<string> {
  const url = addressForNewFile(extension, knowledgeBaseId);
  try {
    await writeInParts(pathOfFile(url, knowledgeBaseId), content);
  } catch (error) {
    // What counts is why it could not be written.
    await removeStoredFile(url, knowledgeBaseId).catch(() => {});
    throw error;
  }
  fileKept.dispatchEvent({ url, knowledgeBaseId });
  return url;
}

/** For a file that grows, as a recording does: nothing is written yet. */
export function addressForNewFile(extension = "", knowledgeBaseId = currentKnowledgeBaseId()): string {
  const ending = /^[a-z0-9]{1,10}$/i.test(extension) ? `.${extension.toLowerCase()}` : "";
  const url = `${LOCAL_FILE_PLACEHOLDER}${generateId()}${ending}`;
  pathOfFile(url, knowledgeBaseId);
  return url;
}

/** Writes from `offset`, which is at most the file's length, and answers the new length. A part may be written again. */
export function writeFilePart(
  url: string,
  offset: number,
  part: Uint8Array,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<number> {
  return ipcWriteFilePart(pathOfFile(url, knowledgeBaseId), offset, part);
}

export async function readStoredFile(url: string, knowledgeBaseId = currentKnowledgeBaseId()): Promise<Blob> {
  const path = pathOfFile(url, knowledgeBaseId);
  try {
    return await readFileAt(path);
  } catch (error) {
    if (!(await filesElsewhere().fetch(url, knowledgeBaseId))) throw error;
    return readFileAt(path);
  }
}

export async function isFileThere(url: string, knowledgeBaseId = currentKnowledgeBaseId()): Promise<boolean> {
  return ipcExists(pathOfFile(url, knowledgeBaseId));
}

/** The same, once it has been fetched from another device of the user's if it can be. Before its address is used. */
export async function isFileWithinReach(url: string, knowledgeBaseId = currentKnowledgeBaseId()): Promise<boolean> {
  return (await isFileThere(url, knowledgeBaseId)) || filesElsewhere().fetch(url, knowledgeBaseId);
}

/** For good: only what no note names any more, also none in the trash. */
export async function removeStoredFile(url: string, knowledgeBaseId = currentKnowledgeBaseId()): Promise<void> {
  await ipcRemoveFile(pathOfFile(url, knowledgeBaseId));
}

/** Fails for an address elsewhere, and where the knowledge base has no folder. */
export function pathOfFile(url: string, knowledgeBaseId = currentKnowledgeBaseId()): string {
  const file = pathOfFileNamed(nameOfStoredFile(url) ?? "", knowledgeBaseId);
  if (!file) throw new Error(`Not a file of the knowledge base: ${url}`);
  return file;
}

export async function readFileAt(path: string): Promise<Blob> {
  const type = typeOfExtension(/\.([^.]+)$/.exec(path)?.[1] ?? "");
  return new Blob([(await ipcReadFile(path)) as Uint8Array<ArrayBuffer>], { type });
}

export async function writeInParts(path: string, content: Blob): Promise<void> {
  if (content.size <= FILE_PART_BYTES) return ipcWriteFile(path, content);
  for (let offset = 0; offset < content.size; offset += FILE_PART_BYTES) {
    const part = await content.slice(offset, offset + FILE_PART_BYTES).arrayBuffer();
    await ipcWriteFilePart(path, offset, new Uint8Array(part));
  }
}

/**
 * The file has its name only when all of it is there. One that was there before stays whole until then. What comes out of an
 * archive is written as it comes.
 */
export async function writeWhole(
  path: string,
  content: Blob | ((target: WritableStream<Uint8Array>) => Promise<void>),
): Promise<void> {
  const unfinished = path + UNFINISHED_SUFFIX;
  try {
    // What another attempt left there would stay behind the end of a shorter file.
    await ipcRemoveFile(unfinished);
    await (content instanceof Blob ? writeInParts(unfinished, content) : content(streamInto(unfinished)));
    await ipcRenameFile(unfinished, path);
  } catch (error) {
    // What counts is why it could not be written.
    await ipcRemoveFile(unfinished).catch(() => {});
    throw error;
  }
}

function streamInto(path: string): WritableStream<Uint8Array> {
  let offset = 0;
  return streamInParts(async (part) => {
    offset = await ipcWriteFilePart(path, offset, part);
  });
}

/** Pieces come by the thousand: each write would wait for another process. */
export function streamInParts(write: (part: Uint8Array<ArrayBuffer>) => Promise<void>): WritableStream<Uint8Array> {
  let waiting: Uint8Array[] = [];
  let length = 0;
  const writeWaiting = async () => {
    const part = joinedBytes(...waiting);
    waiting = [];
    length = 0;
    await write(part);
  };
  return new WritableStream({
    async write(piece) {
      waiting.push(piece);
      length += piece.length;
      if (length >= FILE_PART_BYTES) await writeWaiting();
    },
    close: writeWaiting,
  });
}

/** Nothing where the knowledge base has no folder. */
export function folderOfFiles(knowledgeBaseId = currentKnowledgeBaseId()): string | undefined {
  const folder = getLocalKnowledgeBaseDirectory(knowledgeBaseId);
  return folder && [folder, "files"].join(desktopFolders().separator);
}

/** There is no folder before the first file. */
export async function namesOfFiles(knowledgeBaseId: string): Promise<string[]> {
  const folder = folderOfFiles(knowledgeBaseId);
  return folder ? ipcReadDir(folder).catch(() => []) : [];
}

function pathOfFileNamed(name: string, knowledgeBaseId: string): string | undefined {
  const folder = folderOfFiles(knowledgeBaseId);
  const isPlainName = name !== "" && name !== "." && name !== ".." && !/[\\/]/.test(name);
  return folder && isPlainName ? folder + desktopFolders().separator + name : undefined;
}
