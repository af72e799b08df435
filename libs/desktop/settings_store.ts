import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { KessaroMcpAccessMode } from "#libs/shared/ipc_channels.ts";
import type { Rect } from "#libs/shell/shell.ts";

/** What the main process remembers from run to run. An absent key means the default that its user gives it. */
export interface DesktopSettings {
  /** Of the window that was last resized, moved or closed. */
  windowState: Rect & { isMaximized: boolean };
  userId: string;
  userCreatedAt: number;
  /** A native update was downloaded in this run. */
  nativeUpdateAvailable: boolean;
  jsUpdaterEnabledByUser: boolean;
  debugNavigationHistory: boolean | string;
  /** An accelerator, or false for no shortcut. */
  "globalShortcuts.operatingSystemQuickAddOpen": string | false;
  "globalShortcuts.operatingSystemFocus": string | false;
  fileOriginLocalStorageMigrationDone: boolean;
  fileOriginLocalStorageMigrationData: Record<string, string>;
  kessaroMcpEnabled: boolean;
  kessaroMcpHasBeenEnabled: boolean;
  kessaroMcpAccessMode: KessaroMcpAccessMode;
  kessaroMcpAccessToken: string;
  /** Where the knowledge bases lay when one was last opened. */
  notesFolder: string;
  /** Folders that the user chose in a dialog: their knowledge-base files may be used. */
  pickedFolders: string[];
}

export class SettingsStore {
  /** Nothing was ever stored here. */
  readonly isNew: boolean;
  private values: Partial<DesktopSettings>;

  constructor(private readonly file: string) {
    this.isNew = !existsSync(file);
    this.values = readSettings(file);
  }

  get<Key extends keyof DesktopSettings>(key: Key): DesktopSettings[Key] | undefined {
    return this.values[key];
  }

  set<Key extends keyof DesktopSettings>(key: Key, value: DesktopSettings[Key]): void {
    this.values = { ...this.values, [key]: value };
    this.save();
  }

  delete(...keys: (keyof DesktopSettings)[]): void {
    if (!keys.some((key) => key in this.values)) return;
    this.values = { ...this.values };
    for (const key of keys) delete this.values[key];
    this.save();
  }

  /**
   * The file holds either all old or all new values, whenever the process ends. A disk that takes nothing must not keep a
   * window from opening or closing: the values hold for this run, and the next change stores them all.
   */
  private save(): void {
    const temporary = `${this.file}.new`;
    try {
      mkdirSync(path.dirname(this.file), { recursive: true });
      writeFileSync(temporary, JSON.stringify(this.values, undefined, 2), { mode: 0o600, flush: true });
      renameSync(temporary, this.file);
    } catch (error) {
      console.warn("The settings could not be stored:", (error as Error).message);
    }
  }
}

function readSettings(file: string): Partial<DesktopSettings> {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch {
    return {};
  }
  try {
    const values = JSON.parse(text);
    if (values !== null && typeof values === "object" && !Array.isArray(values)) return values;
  } catch {
    // Told below.
  }
  console.warn(`The settings in ${file} cannot be read; they stay beside it as .broken`);
  renameSync(file, `${file}.broken`);
  return {};
}
