import { randomUUID } from "node:crypto";
import { open, rename, rm } from "node:fs/promises";

/**
 * Writes a file so that it holds either its old content or all of the new one, whatever happens meanwhile: beside it, and
 * then takes its place.
 */
export async function writeFileAtomically(
  file: string,
  write: (temporaryFile: string) => Promise<void>,
): Promise<void> {
  const temporary = `${file}.${randomUUID().slice(0, 8)}.new`;
  try {
    await write(temporary);
    const handle = await open(temporary, "r+");
    await handle.sync().finally(() => handle.close());
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
