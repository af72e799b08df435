import path from "node:path";
import Database from "better-sqlite3";
import { NOTES_IN_USE } from "#libs/shared/sqlite_wire.ts";

/** As long as a server needs that ends while the next one starts. */
const LONGEST_WAIT_MS = 1000;

/**
 * The right to write into a folder of databases. Two copies of the application would each have notes in memory that the other one
 * has changed since, and write them back. The system ends the right with its process, however that ends.
 */
export class FolderClaim {
  private holder?: Database.Database;
  private hasWaited = false;

  constructor(private readonly folder: string) {}

  /** Fails while another server has it. */
  take(): void {
    if (this.holder) return;
    let holder: Database.Database | undefined;
    try {
      holder = new Database(path.join(this.folder, "kessaro.lock"), { timeout: this.hasWaited ? 0 : LONGEST_WAIT_MS });
      holder.pragma("journal_mode = MEMORY");
      holder.exec("BEGIN EXCLUSIVE");
      this.holder = holder;
    } catch (error) {
      holder?.close();
      // Disks that are full or protected, or know no locks, are not a reason to refuse the notes.
      const isTaken = error instanceof Database.SqliteError && error.code.startsWith("SQLITE_BUSY");
      if (!isTaken) return;
      this.hasWaited = true;
      throw new Error(NOTES_IN_USE);
    }
  }

  /** Answers whether this server has it now. */
  tryToTake(): boolean {
    try {
      this.take();
      return true;
    } catch {
      return false;
    }
  }

  release(): void {
    this.holder?.close();
    this.holder = undefined;
  }
}
