/** A folder that is dropped comes as one file without content. `entries` were read from the drop while it lasted. */
export async function withFilesOfFolders(files: File[], entries: readonly (FileSystemEntry | null)[]): Promise<File[]> {
  if (!entries.some((entry) => entry?.isDirectory)) return files;
  return (await Promise.all(entries.map((entry) => (entry ? filesIn(entry) : [])))).flat();
}

async function filesIn(entry: FileSystemEntry): Promise<File[]> {
  if (entry.isFile) {
    const file = await new Promise<File>((...done) => (entry as FileSystemFileEntry).file(...done));
    // As when the folder is chosen. A file beside it is on its own.
    const path = entry.fullPath.replace(/^\//, "");
    return [path.includes("/") ? Object.defineProperty(file, "webkitRelativePath", { value: path }) : file];
  }
  const reader = (entry as FileSystemDirectoryEntry).createReader();
  const found: File[] = [];
  for (;;) {
    // It gives some at a time.
    const some = await new Promise<FileSystemEntry[]>((...done) => reader.readEntries(...done));
    if (some.length === 0) return found;
    for (const each of some) found.push(...(await filesIn(each)));
  }
}
