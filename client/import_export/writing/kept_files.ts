import { extensionOf } from "#client/model/files/file_types.ts";
import { removeStoredFile, saveFile } from "#client/model/files/stored_files.ts";
import { blobOfDataAddress } from "#client/model/files/stored_images.ts";
import { WorkerGoneError } from "#client/storage/worker/link/shared_worker_client_linker.ts";

export interface KeptFile {
  url: string;
  /** Of a picture: what is below it doesn't move when it comes. */
  width?: number;
  height?: number;
}

export async function keepFile(file: Blob, extension: string, knowledgeBaseId: string): Promise<KeptFile> {
  const [url, size] = await Promise.all([saveFile(file, extension, knowledgeBaseId), sizeOfPicture(file)]);
  return { url, ...size };
}

/** One that an address holds whole. Within a note it would make that huge, and a server that refuses it syncs nothing behind it. */
export function pictureInAddress(address: string): File | undefined {
  if (!/^data:image\//i.test(address)) return undefined;
  try {
    const picture = blobOfDataAddress(address);
    return extensionOf(picture.type) ? new File([picture], "", { type: picture.type }) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * No note names them. When the worker has ended without an answer nobody knows that: all may be stored, and a file too many
 * does no harm.
 */
export async function removeFilesOfFailedImport(
  reason: unknown,
  addresses: readonly string[],
  knowledgeBaseId: string,
): Promise<void> {
  if (reason instanceof WorkerGoneError) return;
  await Promise.allSettled(addresses.map((address) => removeStoredFile(address, knowledgeBaseId)));
}

/** Nothing for drawings, which may have none, and for what cannot be shown. */
async function sizeOfPicture(file: Blob): Promise<{ width: number; height: number } | undefined> {
  if (!file.type.startsWith("image/") || file.type === "image/svg+xml") return undefined;
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  if (!bitmap) return undefined;
  const { width, height } = bitmap;
  bitmap.close();
  return { width, height };
}
