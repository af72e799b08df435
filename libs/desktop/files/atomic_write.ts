import { randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { open, rename, rm, writeFile } from "node:fs/promises";

/**
 * Writes a file so that it holds either its old content or all of the new one, whatever happens meanwhile: beside it, and
 * then takes its place.
 */
export async function writeFileAtomically(
  file: string,
  write: (temporaryFile: string) => Promise<void>,
  mode?: number,
): Promise<void> {
  const temporary = `${file}.${randomUUID().slice(0, 8)}.new`;
  try {
    await write(temporary);
    const handle = await open(temporary, "r+");
    try {
      if (mode !== undefined) await handle.chmod(mode);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** Not the mode: a note's picture is for its owner alone, and a copy of it that is sent to others is not. */
export function copyContent(from: string, to: string): Promise<void> {
  return writeFile(to, createReadStream(from));
}
