/*
 * Turns a folder's name into a path, taken from the options, from the platform's conventions or,
 * on Linux, from the user's own settings. It only works out the path: nothing here creates the
 * folder or checks that it exists.
 */
import { readFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import type { FolderName, ShellOptions } from "./shell.ts";

/** Where the system and the application keep things. */
export function folderPath(
  name: FolderName,
  options: Pick<ShellOptions, "userDataFolder" | "resourcesFolder">,
): string {
  const home = os.homedir();
  switch (name) {
    case "home":
      return home;
    case "temp":
      return os.tmpdir();
    case "userData":
      return options.userDataFolder;
    case "logs":
      return path.join(options.userDataFolder, "logs");
    case "resources":
      return options.resourcesFolder;
    case "appData":
      return appDataFolder(home);
    default:
      // Without a setting of the user, "downloads" becomes "Downloads" in the home folder.
      return namedByUser(name, home) ?? path.join(home, name[0].toUpperCase() + name.slice(1));
  }
}

function appDataFolder(home: string) {
  if (process.platform === "win32") return process.env.APPDATA ?? path.join(home, "AppData", "Roaming");
  if (process.platform === "darwin") return path.join(home, "Library", "Application Support");
  // An empty variable counts as unset here, which `??` would not do.
  return process.env.XDG_CONFIG_HOME || path.join(home, ".config");
}

/** Linux desktops translate the names of these folders and let people move them. */
function namedByUser(name: string, home: string): string | undefined {
  if (process.platform !== "linux") return undefined;
  // The settings file writes this one name in the singular.
  const key = name === "downloads" ? "DOWNLOAD" : name.toUpperCase();
  try {
    const settings = readFileSync(path.join(appDataFolder(home), "user-dirs.dirs"), "utf8");
    const [, folder] = new RegExp(`^XDG_${key}_DIR="(.+)"$`, "m").exec(settings) ?? [];
    // With the home "/home/a", the entry "$HOME/Musik" gives "/home/a/Musik"; then each backslash
    // that escapes a character goes. Without an entry the result is undefined, and the caller
    // falls back.
    return folder?.replace(/^\$HOME/, home).replace(/\\(.)/g, "$1");
  } catch {
    return undefined;
  }
}
