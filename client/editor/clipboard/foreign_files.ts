import {
  fileKept,
  hostAddressOfFile,
  isFileThere,
  isFileWithinReach,
  nameOfStoredFile,
  pathOfFile,
} from "#client/model/files/stored_files.ts";
import { failures } from "#client/runtime/needs.ts";
import { ipcCopyFile } from "#client/runtime/window/desktop_host.ts";

/** The files have the same names in the other knowledge base, so that no text changes. */
export async function copyFiles(urls: readonly string[], from: string, to: string): Promise<void> {
  for (const url of urls) {
    // Any page can write to the clipboard.
    if (nameOfStoredFile(url) === undefined || !hostAddressOfFile(url, from)) continue;
    try {
      if ((await isFileThere(url, to)) || !(await isFileWithinReach(url, from))) continue;
      await ipcCopyFile(pathOfFile(url, from), pathOfFile(url, to));
      fileKept.dispatchEvent({ url, knowledgeBaseId: to });
    } catch (error) {
      failures().report(error, "copying a file into another knowledge base");
    }
  }
}
