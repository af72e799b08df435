import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { fromBufferPromise } from "yauzl";

const DOWNLOAD_TIMEOUT_MS = 900_000;

/** Downloads the archive of a page build and unpacks it into a folder. */
export async function fetchBundle(url: string, folder: string): Promise<void> {
  if (!url.startsWith("https://")) throw new Error("Page bundles must come over HTTPS");
  const archive = await download(url).catch(failWith("Error downloading ZIP file."));
  await extract(archive, folder).catch(failWith("Error extracting ZIP file."));
}

/** The cause stays on this computer: it may name the signed address or the user's folders. */
function failWith(message: string) {
  return (cause: unknown): never => {
    throw new Error(message, { cause });
  };
}

async function download(url: string): Promise<Buffer> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) });
  if (!response.ok) throw new Error(`Status ${response.status}`);
  return Buffer.from(await response.arrayBuffer());
}

async function extract(archive: Buffer, folder: string): Promise<void> {
  // Read once for the names alone: the reader refuses any that leads out of the folder, before anything is written.
  for await (const _entry of (await fromBufferPromise(archive)).eachEntry());
  const zip = await fromBufferPromise(archive);
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName.endsWith("/")) continue;
    const file = path.join(folder, entry.fileName);
    await mkdir(path.dirname(file), { recursive: true });
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(file));
  }
}
