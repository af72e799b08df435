import { ipcShowSaveDialog } from "#client/runtime/window/desktop_host.ts";
import { writeWhole } from "./stored_files.ts";

/** Saves what was exported where the user wants it. False when the user changed their mind. */
export async function saveExportBlob(blob: Blob, fileName: string): Promise<boolean> {
  const { filePath } = await ipcShowSaveDialog({ title: "Save File", defaultPath: fileName });
  if (!filePath) return false;
  await writeWhole(filePath, blob);
  return true;
}
