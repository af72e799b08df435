import { ipcRemoveFile, ipcRenameFile, ipcShowSaveDialog } from "#client/runtime/desktop_host.ts";
import { UNFINISHED_SUFFIX } from "#libs/shared/ipc_channels.ts";
import { writeInParts } from "./stored_files.ts";

/**
 * Saves what was exported where the user wants it. False when the user changed their mind. A file that was there before
 * stays whole until all of the new one is written.
 */
export async function saveExportBlob(blob: Blob, fileName: string): Promise<boolean> {
  const { filePath } = await ipcShowSaveDialog({ title: "Save File", defaultPath: fileName });
  if (!filePath) return false;
  const unfinished = filePath + UNFINISHED_SUFFIX;
  try {
    // What another attempt left there would stay behind the end of a shorter file.
    await ipcRemoveFile(unfinished);
    await writeInParts(unfinished, blob);
    await ipcRenameFile(unfinished, filePath);
  } catch (error) {
    await ipcRemoveFile(unfinished).catch(() => {});
    throw error;
  }
  return true;
}
