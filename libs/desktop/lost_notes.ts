import { readdirSync } from "node:fs";
import type { PageIpc } from "./page_ipc.ts";
import type { SettingsStore } from "./settings_store.ts";

/**
 * Remembers where there were notes. When they are gone, their disk may not be connected, or the home folder was moved:
 * beginning anew without a word would look as if everything was lost.
 */
export class LostNotes {
  constructor(
    private readonly notesFolder: string,
    private readonly settings: SettingsStore,
    ipc: PageIpc,
  ) {
    ipc.on("reportOpenKnowledgeBase", () => {
      if (settings.get("notesFolder") !== notesFolder) settings.set("notesFolder", notesFolder);
    });
  }

  /** Another home folder may be chosen for a run. It is new as long as the notes are where they were. */
  areLost(): boolean {
    const lastFolder = this.settings.get("notesFolder");
    return lastFolder !== undefined && ![lastFolder, this.notesFolder].some(holdsDatabases);
  }
}

/** Where a disk is to be connected, there may be an empty folder. */
export function holdsDatabases(folder: string): boolean {
  try {
    return readdirSync(folder).some((name) => name.startsWith("kessaro-"));
  } catch (error) {
    const isMissing = ["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "");
    return !isMissing;
  }
}
