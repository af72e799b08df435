import { closeSync, fstatSync, openSync, readSync, statSync } from "node:fs";

/**
 * The file of an open database. The engine writes on to a file that somebody has moved or deleted, and what it writes then
 * is gone with the process.
 */
export class HeldFile {
  private readonly handle: number;
  private readonly inode: number;

  constructor(private readonly path: string) {
    this.handle = openSync(path, "r");
    this.inode = fstatSync(this.handle).ino;
  }

  isInItsPlace(): boolean {
    return statSync(this.path, { throwIfNoEntry: false })?.ino === this.inode;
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
}
