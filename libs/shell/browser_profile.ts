import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";

/** A browser from a snap package sees no hidden folders, where settings usually are, but it has a folder of its own. */
export function reachableFolder(program: string, folder: string) {
  if (!program.startsWith("/snap/bin/")) return folder;
  const name = folder.replace(/[^\w-]+/g, "_");
  return path.join(os.homedir(), "snap", path.basename(program), "common", name);
}

/** Settings that have no flag. The browser adds its own to them. */
export function prepareProfile(folder: string) {
  const file = path.join(folder, "Default", "Preferences");
  if (existsSync(file)) return forgetUnchosenDictionary(folder, file);
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const preferences = {
    browser: { custom_chrome_frame: false },
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
    signin: { allowed: false },
    search: { suggest_enabled: false },
    alternate_error_pages: { enabled: false },
    spellcheck: NO_DICTIONARIES,
  };
  writeFileSync(file, JSON.stringify(preferences));
  writeFileSync(path.join(folder, CHOICE), "[]");
}

/** Without both of them the browser begins with its own language, and fetches its dictionary as soon as somebody types. */
const NO_DICTIONARIES = { dictionaries: [], dictionary: "" };
/** Earlier versions have noted the languages here once somebody had chosen some, and kept the browser from checking before. */
const CHOICE = "spell_check_languages.json";

function forgetUnchosenDictionary(folder: string, file: string) {
  const choice = path.join(folder, CHOICE);
  if (existsSync(choice)) return;
  try {
    const preferences = JSON.parse(readFileSync(file, "utf8"));
    writeFileSync(file, JSON.stringify({ ...preferences, spellcheck: NO_DICTIONARIES }));
    writeFileSync(choice, "[]");
  } catch (error) {
    console.warn("The browser's settings could not be read:", error);
  }
}
