import { closeSync, fstatSync, openSync, readSync, statSync } from "node:fs";
import path from "node:path";
import { stateOnDisk } from "./protected_folder.ts";

/**
 * The file of an open database. The engine writes on to a file that somebody has moved or deleted, and what it writes then
 * is gone with the process.
 */
export class HeldFile {
  private readonly handle: number;
  private readonly inode: number;
  private readonly disk?: number;
  /** When it was last found in its place, with the engine's log. */
  state?: string;

  constructor(private readonly file: string) {
    this.handle = openSync(file, "r");
    this.inode = fstatSync(this.handle).ino;
    this.disk = this.diskInPlace();
  }

  isInItsPlace(): boolean {
    const found = statSync(this.file, { throwIfNoEntry: false });
    if (found?.ino !== this.inode || this.diskInPlace() !== this.disk) return false;
    this.state = stateOnDisk(this.file);
    return true;
  }

  /** With its folder or its disk, and may come back. Another disk may be there now, or the empty folder in which it was found. */
  hasGone(): boolean {
    return !this.isDeleted() && this.diskInPlace() !== this.disk;
  }

  /** What was opened on a network drive that has gone never answers again, also when the drive is back. */
  answers(): boolean {
    try {
      return readSync(this.handle, Buffer.alloc(1), 0, 1, 0) === 1;
    } catch {
      return false;
    }
  }

  isDeleted(): boolean {
    return fstatSync(this.handle).nlink === 0;
  }

  /** Not before the connection is closed: the engine's locks on the file would go with the handle. */
  release(): void {
    closeSync(this.handle);
  }

  private diskInPlace(): number | undefined {
    return statSync(path.dirname(this.file), { throwIfNoEntry: false })?.dev;
  }
}
