import { existsSync } from "node:fs";
import path from "node:path";
import type { Database } from "better-sqlite3";

/*
 * Full-text search in Chinese by words needs an SQLite extension that is not among the sources. Whoever has it puts it, with its dictionaries,
 * into `libs/sqlite_server/simple_fts5`: it counts from there, and `npm run pack` ships it as "simple-fts5" beside this program.
 */
const folder = path.join(import.meta.dirname, "simple-fts5");
const sources = path.join(import.meta.dirname, "../../libs/sqlite_server/simple_fts5");
const resources = existsSync(folder) ? folder : sources;

const libraryByPlatform: Partial<Record<NodeJS.Platform, string>> = {
  linux: "linux/libsimple.so",
  darwin: "macos/libsimple.dylib",
  win32: process.arch === "arm64" ? "windows-arm/simple.dll" : "windows-intel/simple.dll",
};

/** Without the extension a database opens all the same. */
export function loadChineseTokenizer(database: Database): void {
  const library = path.join(resources, libraryByPlatform[process.platform] ?? "unsupported-platform");
  if (!existsSync(library)) return;
  try {
    console.log("Load SQLite FTS5 Extension", library);
    database.loadExtension(library);
  } catch (error) {
    console.warn("Error loading SQLite FTS5 Extension", error);
  }
}

/** Fails without the extension. */
export function loadChineseDictionaries(database: Database): void {
  const dictionaries = path.join(resources, "dict");
  console.log("Load SQLite FTS5 Dictionary", dictionaries);
  database.prepare("SELECT jieba_dict(?)").get(dictionaries);
  console.log("Done Loading SQLite FTS5 Dictionary");
}
