import { fileNameOf } from "#client/model/files/file_names.ts";
import { inAddress } from "../markdown/markdown_file.ts";

export interface ExportedDocument {
  id: string;
  title: string;
  /** The documents around it, the outermost first, as far as they are exported. */
  folders: readonly string[];
}

/** A path for each document, in folders as in the sidebar. No two are one to a system that doesn't tell "A" from "a". */
export function planExportFilePaths(documents: readonly ExportedDocument[], fileFormat: string): Map<string, string> {
  const taken = new Set<string>();
  return new Map(
    documents.map(({ id, title, folders }) => {
      const path = [...folders.map(fileNameOf), fileNameOf(title)].join("/");
      let free = path;
      for (let number = 2; taken.has(free.toLowerCase()); number++) free = `${path} ${number}`;
      taken.add(free.toLowerCase());
      return [id, `${free}.${fileFormat}`];
    }),
  );
}

/** From one file of the archive to another, as an address. */
export function resolveExportLink(from: string, to: string): string {
  const [here, there] = [from.split("/").slice(0, -1), to.split("/")];
  const shared = here.findIndex((folder, i) => folder !== there[i]);
  const common = shared < 0 ? here.length : shared;
  return [...here.slice(common).map(() => ".."), ...there.slice(common).map(inAddress)].join("/");
}
