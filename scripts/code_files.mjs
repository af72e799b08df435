import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { root } from "./prepare.mjs";

const FOLDERS = ["bench", "client", "docs", "e2e", "libs", "scripts", "workers"];

/** What stands between "import" and "from", and the file within the project. */
export const IMPORT = /^(?:import|export) ([^"=();]+) from "([#.][^"?]+)/gm;

/** All code of the project, by file. */
export function readCode() {
  const entries = FOLDERS.flatMap((folder) =>
    readdirSync(path.join(root, folder), { recursive: true, withFileTypes: true }),
  );
  return new Map(
    [...entries, ...readdirSync(root, { withFileTypes: true })]
      .filter((entry) => entry.isFile() && /\.(tsx?|mjs)$/.test(entry.name))
      .map((entry) => path.join(entry.parentPath, entry.name))
      .map((file) => [file, readFileSync(file, "utf8")]),
  );
}

/** The file that an import in `file` names by `from`. */
export const importedFile = (file, from) =>
  from[0] === "#" ? path.join(root, from.slice(1)) : path.join(path.dirname(file), from);
