import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import { gte, rcompare, valid } from "semver";

export interface PageBuildsOptions {
  /** Came with the application. */
  packagedFolder: string;
  packagedVersion: string;
  /** Holds one folder for each downloaded build, named by its version, and what is still being downloaded. */
  downloadsFolder: string;
}

/** The builds of the page on this computer, and which of them is served. */
export class PageBuilds {
  /** Of the build in use; unknown until the first choice. */
  version?: string;
  private folder: string;
  /** Pages of this run stand on these and may still ask for parts of them. */
  private readonly foldersInUse = new Set<string>();
  private readonly unfinishedFolders = new Set<string>();

  constructor(private readonly options: PageBuildsOptions) {
    this.folder = options.packagedFolder;
  }

  /** The one for new pages first. */
  folders(): string[] {
    return [...new Set([this.folder, ...this.foldersInUse])];
  }

  isUsingDownloadedBundle(): boolean {
    return this.folder.startsWith(this.options.downloadsFolder + path.sep);
  }

  has(version: string): boolean {
    return existsSync(path.join(this.options.downloadsFolder, version));
  }

  /** Takes the newest build for the pages that load from now on. Fails when that build says nothing readable of itself. */
  choose(): void {
    const { packagedFolder, packagedVersion, downloadsFolder } = this.options;
    const [newest] = this.entries()
      .filter((entry) => isVersion(entry) && gte(entry, packagedVersion))
      .sort(rcompare);
    this.folder = newest ? path.join(downloadsFolder, newest) : packagedFolder;
    this.foldersInUse.add(this.folder);
    this.version = readVersion(this.folder) ?? newest ?? packagedVersion;
    for (const entry of this.entries()) {
      const folder = path.join(downloadsFolder, entry);
      if (!this.foldersInUse.has(folder) && !this.unfinishedFolders.has(folder)) removeFolder(folder);
    }
  }

  /** Adds a build that `fill` brings into a folder. Until it is whole, it has no name that could be chosen. */
  async add(version: string, fill: (folder: string) => Promise<void>): Promise<void> {
    const { downloadsFolder } = this.options;
    const folder = path.join(downloadsFolder, `unfinished-${version}`);
    removeFolder(folder);
    mkdirSync(folder, { recursive: true });
    this.unfinishedFolders.add(folder);
    try {
      await fill(folder);
      renameSync(folder, path.join(downloadsFolder, version));
    } finally {
      this.unfinishedFolders.delete(folder);
      removeFolder(folder);
    }
  }

  /** Answers whether there was anything to remove. */
  removeDownloads(): boolean {
    const isThere = existsSync(this.options.downloadsFolder);
    removeFolder(this.options.downloadsFolder);
    return isThere;
  }

  private entries(): string[] {
    const { downloadsFolder } = this.options;
    return existsSync(downloadsFolder) ? readdirSync(downloadsFolder) : [];
  }
}

/** Written as versions are: such a name leads to no other folder. */
export function isVersion(text: unknown): text is string {
  return typeof text === "string" && valid(text) === text;
}

function readVersion(folder: string): string | undefined {
  const file = path.join(folder, "version.json");
  if (!existsSync(file)) return undefined;
  const { current } = JSON.parse(readFileSync(file, "utf8"));
  if (!isVersion(current)) throw new Error(`No version in ${file}`);
  return current;
}

function removeFolder(folder: string): void {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
