import { streamInParts } from "#client/model/files/stored_files.ts";
import { setImportProgress } from "../writing/importing_state.ts";
import type { PackedFile } from "./backup_reader.ts";

const UNPACKED_DATABASE = "unpacked_backup.db";

/** The engine reads here and there, which no archive allows. The browser keeps the file on its disk, so it may have any size. */
export async function unpackDatabase({ size, unpack }: PackedFile, signal?: AbortSignal): Promise<File> {
  const folder = await navigator.storage.getDirectory();
  const file = await folder.getFileHandle(UNPACKED_DATABASE, { create: true });
  const stored = await file.createWritable();
  try {
    let done = 0;
    const target = streamInParts(async (part) => {
      await stored.write(part);
      done += part.length;
      setImportProgress("unpacking", done / size);
    });
    await unpack(target, { signal });
    await stored.close();
  } catch (error) {
    // Else what was written stays on the disk until the page is left.
    await stored.abort();
    throw error;
  }
  return file.getFile();
}

/** There is none after most imports. */
export async function removeUnpackedDatabase(): Promise<void> {
  try {
    await (await navigator.storage.getDirectory()).removeEntry(UNPACKED_DATABASE);
  } catch {
    // The next one is written over it.
  }
}
