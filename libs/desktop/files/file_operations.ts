/*
 * Answers the page's file requests. In most handlers a path named by the page first goes through
 * the policy, and the work is done on the path that comes back, so a refusal ends the request
 * before the disk is touched. Picks from the two dialogs are added to that same policy, which is
 * how later requests may name them. Whole files are written by way of a temporary one, while parts
 * go straight into their target.
 */
import { constants } from "node:fs";
import { mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { lookup } from "mime-types";
import { type FileStatus, UNFINISHED_SUFFIX } from "#libs/shared/ipc_channels.ts";
import type { Shell } from "#libs/shell/shell.ts";
import type { PageIpc } from "../page_ipc.ts";
import { writeArchive } from "./archive.ts";
import { copyContent, writeFileAtomically } from "./atomic_write.ts";
import { download } from "./download.ts";
import type { FileAccessPolicy } from "./file_access_policy.ts";
import { DATABASE_FILE, readOwner } from "./knowledge_base_folder.ts";
import { fetchRemoteFile } from "./remote_file.ts";

export interface FileOperationsOptions {
  ipc: PageIpc;
  shell: Pick<Shell, "app" | "dialogs" | "session" | "system">;
  policy: FileAccessPolicy;
}

/**
 * Two retries make three attempts at most: the waits are 100 ms and then 300 ms, and the third
 * failure is thrown.
 */
const RENAME_RETRIES = 2;
/** Other users of the computer cannot read what belongs to the notes. Folders that exist may be shared on purpose. */
const FOR_OWNER = 0o600;
/**
 * A folder needs the execute bit to be entered, hence 0o700 and not 0o600.
 */
const FOLDER_FOR_OWNER = 0o700;

/** What the page may do with files. Paths that it names pass the policy; what the user picks in a dialog joins it. */
export function registerFileOperations({ ipc, shell, policy }: FileOperationsOptions): void {
  const allowed = (file: string) => policy.getAllowedLocalPath(file);
  const allowedAddress = (file: string) => allowed(file.replace("local://", ""));
  /** What people save through a dialog is often meant for others, and gets the system's usual mode. */
  const modeOf = (file: string) => (policy.isPickedFile(file) ? undefined : FOR_OWNER);

  ipc.handle("READ_FILE", async (_sender, file) => readFile(await allowedAddress(file)));
  // A missing file answers false, but a refusal by the policy still rejects, because it is awaited
  // before readStatus begins.
  ipc.handle("EXISTS", async (_sender, file) => (await readStatus(await allowedAddress(file))).exists);
  ipc.handle("STAT", async (_sender, file) => readStatus(await allowedAddress(file)));
  ipc.handle("READ_DIR", async (_sender, folder) => readdir(await allowed(folder)));
  ipc.handle("OWNER_OF_NOTES", async (_sender, folder) => readOwner(await allowed(path.join(folder, DATABASE_FILE))));
  // The mode stands after the spread, so options from the page cannot replace it.
  ipc.handle("MKDIR", async (_sender, folder, options) =>
    mkdir(await allowed(folder), { ...options, mode: FOLDER_FOR_OWNER }),
  );
  ipc.handle("PATH_JOIN", (_sender, ...parts) => path.join(...parts));
  ipc.handle("RENAME_FILE", async (_sender, from, to) => {
    // Both paths are settled before anything moves, so a refused target leaves the source in
    // place.
    const [source, target] = [await allowedAddress(from), await allowedAddress(to)];
    console.log("Rename", source, target);
    await renamePatiently(source, target);
  });
  ipc.handle("COPY_FILE", async (_sender, from, to) => {
    const [source, target] = [await allowed(from), await allowed(to)];
    await makeFolderFor(target);
    // The mode depends on the path that the policy returned, not on the one that the page sent.
    await writeFileAtomically(target, (temporary) => copyContent(source, temporary), modeOf(target));
  });
  ipc.handle("WRITE_FILE", async (_sender, file, data) => {
    const target = await allowed(file);
    await makeFolderFor(target);
    await writeFileAtomically(target, (temporary) => writeFile(temporary, data), modeOf(target));
  });
  ipc.handle("WRITE_FILE_PART", async (_sender, file, offset, data) => {
    const target = await allowed(file);
    await makeFolderFor(target);
    return writePart(target, offset, data, modeOf(target));
  });
  ipc.handle("WRITE_ARCHIVE", async (_sender, file, members) => {
    const target = await allowed(file);
    for (const member of members) if ("path" in member) await allowed(member.path);
    await writeArchive(target, members);
  });
  // With force, a file that is already gone counts as removed. Without recursive, a folder is
  // refused.
  ipc.handle("REMOVE_FILE", async (_sender, file) => rm(await allowed(file), { force: true }));

  ipc.handle("GET_DATA_URL_FOR_FILE", async (_sender, encodedPath) => {
    try {
      // Decoding comes before the policy, which thus judges the name that is really opened:
      // "a%20b.png" is checked as "a b.png". A malformed escape throws here and is logged below.
      const file = await allowed(decodeURIComponent(encodedPath));
      // The type follows from the file's extension alone; lookup answers false for an unknown one.
      const type = lookup(file) || "application/octet-stream";
      return `data:${type};base64,${await readFile(file, "base64")}`;
    } catch (error) {
      console.warn("Failed to convert file to data URL", error);
      throw error;
    }
  });
  ipc.handle("FETCH_HTTP_FILE", (_sender, address) => fetchRemoteFile(address));

  ipc.handle("DOWNLOAD_FILE", ({ window }, address) => download(address, { shell, policy, window }));
  ipc.handle("SHOW_OPEN_DIALOG", async ({ window }, { title, properties }) => {
    const result = await shell.dialogs.open({ title, properties }, window);
    // In one line, which debug reports leave out.
    console.log("showOpenDialog", JSON.stringify([{ title, properties }, result]));
    policy.allowPickedPaths(result.filePaths, properties?.includes("openDirectory"));
    return result;
  });
  ipc.handle("SHOW_SAVE_DIALOG", async ({ window }, { title, defaultPath, filters }) => {
    // A relative name such as "notes.zip" lands in the downloads folder, an absolute path stays as
    // it is, and without a name nothing is suggested.
    const suggested = defaultPath && path.resolve(shell.app.path("downloads"), defaultPath);
    const result = await shell.dialogs.save({ title, defaultPath: suggested, filters }, window);
    // The dialog asks about one name, but the unfinished one beside it must be allowed too, or
    // later requests could not use it.
    if (result.filePath) policy.allowPickedPaths([result.filePath, result.filePath + UNFINISHED_SUFFIX]);
    return result;
  });
}

async function readStatus(file: string): Promise<FileStatus> {
  // Any failure of stat, not only a missing file, is reported as not existing.
  return stat(file).then(
    ({ size, mtimeMs }) => ({ exists: true, size, changedAt: mtimeMs }),
    () => ({ exists: false }),
  );
}

/**
 * Writes one part in place and returns the file's length afterwards. With 10 bytes present, 4
 * bytes at offset 8 give 12, 4 bytes at offset 0 still give 10, and offset 11 is refused.
 */
async function writePart(file: string, offset: number, data: Uint8Array, mode?: number): Promise<number> {
  // These flags create a missing file but never truncate, so earlier parts survive. The mode
  // matters only on creation.
  const handle = await open(file, constants.O_RDWR | constants.O_CREAT, mode);
  try {
    // Measured before writing, since the check and the returned length both rest on it. An offset
    // equal to the size appends; NaN fails the comparisons and is refused too.
    const { size } = await handle.stat();
    // Zeros would fill the gap, and nobody would notice the part that never came.
    if (!(offset >= 0 && offset <= size)) throw new Error(`A part for byte ${offset} of a file with ${size} bytes`);
    for (let written = 0; written < data.length; ) {
      // One write may take fewer bytes than it was given. If 6 of 10 bytes reach offset 100, the
      // next round sends the other 4 to offset 106.
      written += (await handle.write(data, written, data.length - written, offset + written)).bytesWritten;
    }
    return Math.max(size, offset + data.length);
  } finally {
    await handle.close();
  }
}

/** On Windows, a virus scanner or a sync program often holds a file for a moment. */
async function renamePatiently(from: string, to: string): Promise<void> {
  for (let retry = 0; ; retry++) {
    try {
      // The await keeps a rejection inside this try; a bare return would skip the retries.
      return await rename(from, to);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (retry >= RENAME_RETRIES || (code !== "EBUSY" && code !== "EPERM")) throw error;
      await sleep(100 + 200 * retry);
    }
  }
}

/** A failure shows again, with a better message, when the file itself is written. */
async function makeFolderFor(file: string): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: FOLDER_FOR_OWNER }).catch((error) => {
    console.warn("Failed to create folder for file: ", file, error);
  });
}
