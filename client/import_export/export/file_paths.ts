import { fileNameOf } from "#client/model/files/file_names.ts";
import { compared, inAddress } from "../markdown/markdown_file.ts";

export interface ExportedDocument {
  id: string;
  title: string;
  /** The document around it, if that is exported too. It comes before this one. */
  folderId?: string;
}

/** A path for each document, in folders as in the sidebar. No two are one to a system that doesn't tell "A" from "a". */
export function planExportFilePaths(documents: readonly ExportedDocument[], fileFormat: string): Map<string, string> {
  const taken = new Set<string>();
  const places = new Map<string | undefined, string>();
  return new Map(
    documents.map(({ id, title, folderId }) => {
      const folder = places.get(folderId);
      const path = (folder ? `${folder}/` : "") + fileNameOf(title);
      let free = path;
      for (let number = 2; taken.has(compared(free)); number++) free = `${path} ${number}`;
      taken.add(compared(free));
      places.set(id, free);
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
