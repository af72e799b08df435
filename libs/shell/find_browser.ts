/*
 * Goes through the candidate names in order and, for each, through the folders of PATH, so an
 * earlier name wins even when a later one sits in an earlier folder.
 */
import { accessSync, constants, statSync } from "node:fs";
import path from "node:path";
import browserNames from "./browser_names.json";

/** The browser named by `KESSARO_BROWSER`, else the first Chromium-family browser of this computer. */
export function findBrowser(): string | undefined {
  const named = process.env.KESSARO_BROWSER;
  for (const name of named ? [named] : browserNames) {
    // A name with a separator is a path already: one empty folder stands in for PATH.
    const folders = name.includes(path.sep) ? [""] : (process.env.PATH ?? "").split(path.delimiter);
    for (const folder of folders) {
      const file = path.join(folder, name);
      if (isProgram(file)) return file;
    }
  }
}

function isProgram(file: string) {
  try {
    // Folders can pass this check too, hence the second one.
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
