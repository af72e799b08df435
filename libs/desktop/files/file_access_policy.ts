import { lstat, readlink } from "node:fs/promises";
import path from "node:path";
import type { SettingsStore } from "../settings_store.ts";
import { DATABASE_FILE } from "./knowledge_base_folder.ts";
import { isLocalDrive, isSystemDrive } from "./windows_drives.ts";

/** The last of them marks a folder in which a database is about to be made. */
const DATABASE_FILE_NAME = /^kessaro(-backup-\d+)?\.db(-wal|-shm|\.new)?$/;
const MAX_LINKS = 40;
/** What a knowledge base keeps beside its database. */
const OWN_FOLDERS = ["files", "backups"];

/** A place in which a file may lie. */
interface AllowedPlace {
  folder: string;
  /** Only the database files directly in the folder, nothing else in it. */
  onlyDatabaseFiles?: boolean;
}

/**
 * Decides which local files the page may use: those in the application's own folders, in the folders `files` and `backups`
 * of a knowledge base, its database files, and what the user has picked in a dialog. Links count as what they lead to. On Windows, looking
 * at a file on a network place would already send the user's credentials there, so such places are refused before anything
 * on them is touched.
 */
export class FileAccessPolicy {
  private readonly ownFolders: string[];
  private readonly pickedFiles = new Set<string>();
  /** Folders stay known while their database is being moved to another name. */
  private readonly confirmedFolders = new Set<string>();

  constructor(
    homeFolder: string,
    private readonly settings: SettingsStore,
  ) {
    this.ownFolders = ["kessaro", "kessaro-dev"].map((name) => path.resolve(homeFolder, name));
  }

  /** What the user has chosen in a dialog. Folders stay allowed at later starts. */
  allowPickedPaths(paths: (string | undefined)[], isFolder = false): void {
    const picked = paths.filter((entry) => entry !== undefined && entry !== "").map((entry) => path.resolve(entry!));
    if (!isFolder) for (const file of picked) this.pickedFiles.add(file);
    else if (picked.length > 0) this.settings.set("pickedFolders", [...new Set([...this.pickedFolders(), ...picked])]);
  }

  isPickedFile(file: string): boolean {
    return this.pickedFiles.has(path.resolve(file));
  }

  /** The absolute path, links not followed. Fails with a reason that the page may show. */
  async getAllowedLocalPath(requested: string): Promise<string> {
    const file = path.resolve(requested);
    const check = new PathCheck([...this.pickedFiles, ...this.pickedFolders()]);
    const resolved = await check.followLinks(file);
    for (const { folder, onlyDatabaseFiles } of await this.findPlaces(file, check)) {
      const resolvedFolder = await check.followLinks(folder);
      if (!isInside(resolvedFolder, resolved)) continue;
      if (onlyDatabaseFiles) {
        if (path.dirname(resolved) !== resolvedFolder || !isDatabaseFile(resolved)) continue;
        this.confirmedFolders.add(folder);
      }
      return file;
    }
    throw new Error(`Kessaro can only use files inside its own folders, not ${requested}`);
  }

  private pickedFolders(): string[] {
    return this.settings.get("pickedFolders") ?? [];
  }

  private async findPlaces(file: string, check: PathCheck): Promise<AllowedPlace[]> {
    const inPicked = this.pickedFolders().flatMap((folder) => OWN_FOLDERS.map((name) => path.join(folder, name)));
    const places = [...this.ownFolders, ...this.pickedFiles, ...inPicked].filter((place) => isInside(place, file));
    if (places.length > 0) return places.map((folder) => ({ folder }));

    const parent = path.dirname(file);
    if (isDatabaseFile(file) && (this.confirmedFolders.has(parent) || (await this.isKnowledgeBase(parent, check)))) {
      return [{ folder: parent, onlyDatabaseFiles: true }];
    }
    // The outermost one: inside it, a folder that looks like a knowledge base of its own gives no further right.
    let outermost: string | undefined;
    for (let folder = file; folder !== path.dirname(folder); folder = path.dirname(folder)) {
      if (OWN_FOLDERS.includes(path.basename(folder)) && (await this.isKnowledgeBase(path.dirname(folder), check)))
        outermost = folder;
    }
    return outermost === undefined ? [] : [{ folder: outermost }];
  }

  private async isKnowledgeBase(folder: string, check: PathCheck): Promise<boolean> {
    if (this.pickedFolders().includes(folder)) return true;
    const database = path.join(await check.followLinks(folder), DATABASE_FILE);
    return lstat(database).then(
      (found) => found.isFile(),
      () => false,
    );
  }
}

/** Follows the links of the paths of one request. */
class PathCheck {
  private readonly approvedDrives = new Set<string>();

  constructor(private readonly pickedPaths: string[]) {}

  /** What does not exist leads to itself: new files must be possible. */
  async followLinks(file: string, linkCount = 0, isAncestor = false): Promise<string> {
    if (linkCount > MAX_LINKS) throw new Error("Too many symbolic links in local file path.");
    await this.refuseNetworkPlace(file, isAncestor);
    const parent = path.dirname(file);
    if (parent === file) return file;
    const inRealFolder = path.join(await this.followLinks(parent, linkCount, true), path.basename(file));
    await this.refuseNetworkPlace(inRealFolder, isAncestor);
    const target = await readLink(inRealFolder);
    if (target === undefined) return inRealFolder;
    return this.followLinks(path.resolve(path.dirname(inRealFolder), target), linkCount + 1, isAncestor);
  }

  private async refuseNetworkPlace(file: string, isAncestor: boolean): Promise<void> {
    const isPicked = (picked: string) => isInside(picked, file) || (isAncestor && isInside(file, picked));
    if (this.pickedPaths.some(isPicked)) return;
    const refusal = "Network paths must be chosen in a native file dialog.";
    if (/^(\/\/|\\\\)/.test(file)) throw new Error(refusal);
    if (process.platform !== "win32") return;
    const { root } = path.parse(file);
    if (isSystemDrive(root) || this.approvedDrives.has(root)) return;
    if (!/^[a-z]:\\$/i.test(root)) throw new Error("Unsupported Windows device path.");
    if (!(await isLocalDrive(root))) throw new Error(refusal);
    this.approvedDrives.add(root);
  }
}

function isDatabaseFile(file: string): boolean {
  return DATABASE_FILE_NAME.test(path.basename(file));
}

/** Also for the folder itself. */
function isInside(folder: string, file: string): boolean {
  return file === folder || file.startsWith(folder.endsWith(path.sep) ? folder : folder + path.sep);
}

async function readLink(file: string): Promise<string | undefined> {
  try {
    return await readlink(file);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "EINVAL" || code === "ENOENT") return undefined;
    throw error;
  }
}
