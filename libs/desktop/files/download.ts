import path from "node:path";
import { fileURLToPath } from "node:url";
import type { Shell, ShellWindow } from "#libs/shell/shell.ts";
import { copyContent, writeFileAtomically } from "./atomic_write.ts";
import type { FileAccessPolicy } from "./file_access_policy.ts";
import { saveRemoteFile, saveResponse } from "./remote_file.ts";

interface DownloadOptions {
  shell: Pick<Shell, "app" | "dialogs" | "session" | "system">;
  policy: FileAccessPolicy;
  window: ShellWindow;
}

/** Saves a file of the knowledge base, of the application or of the web where the user wants it, and shows it there. */
export async function download(address: string, { shell, policy, window }: DownloadOptions): Promise<void> {
  try {
    // Stands before the dialog, so a path that the policy refuses fails without the user being
    // asked.
    const localFile = await findLocalFile(address, policy);
    // `https%3A%2F%2Fexample.org%2Fa` does not parse and is decoded first. An address that parses
    // is kept, as decoding would change its escapes.
    const url =
      localFile === undefined ? new URL(URL.canParse(address) ? address : decodeURIComponent(address)) : undefined;
    const name = localFile === undefined ? nameOf(url!) : path.basename(localFile);
    const defaultPath = path.join(shell.app.path("downloads"), name);
    const { filePath } = await shell.dialogs.save({ title: "Save File", defaultPath }, window);
    console.log("download file: selectedFilePath", filePath);
    if (!filePath) throw new Error("Folder path not selected");
    // Without its query: that may be a signature.
    console.log("download file: parsedUrl", localFile ?? url!.href.split(/[?#]/, 1)[0]);
    await writeFileAtomically(filePath, async (temporary) => {
      if (localFile !== undefined) await copyContent(localFile, temporary);
      else if (url!.protocol === "app:") await saveResponse(await shell.session.fetch(url!.href), temporary);
      else await saveRemoteFile(url!.href, temporary);
    });
    shell.system.reveal(filePath);
  } catch (error) {
    console.warn("Download failed", error);
    throw error;
  }
}

async function findLocalFile(address: string, policy: FileAccessPolicy): Promise<string | undefined> {
  if (address.startsWith("local://"))
    return policy.getAllowedLocalPath(decodeURIComponent(address.slice("local://".length)));
  if (address.startsWith("file:")) return policy.getAllowedLocalPath(fileURLToPath(address));
}

function nameOf({ pathname }: URL): string {
  const name = path.posix.basename(pathname);
  try {
    // What another program may have named "%2F" is not a folder here.
    return decodeURIComponent(name).replace(/[\\/]/g, "_");
  } catch {
    // Reached for a name such as "100%", on which `decodeURIComponent` throws.
    return name;
  }
}
