import { saveFile } from "#client/model/files/stored_files.ts";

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

/** Nothing for drawings, which may have none, and for what cannot be shown. */
async function sizeOfPicture(file: Blob): Promise<{ width: number; height: number } | undefined> {
  if (!file.type.startsWith("image/") || file.type === "image/svg+xml") return undefined;
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  if (!bitmap) return undefined;
  const { width, height } = bitmap;
  bitmap.close();
  return { width, height };
}
