/*
 * Translates SQLite's file calls into calls on one `BlockFile`, and its lock levels into those of
 * a `DatabaseFileLock`. The first lock of a transaction waits for the shared lock and then loads
 * the file's state; reads and writes follow, a sync stores them, and the last unlock drops what
 * was not stored. Errors in the asynchronous methods become result codes, since SQLite expects a
 * number.
 */
import { FacadeVFS } from "@journeyapps/wa-sqlite/src/FacadeVFS.js";
import * as Code from "@journeyapps/wa-sqlite/src/sqlite-constants.js";
import type { BlockFile } from "./block_file.ts";
import type { DatabaseFileLock } from "./file_lock.ts";

type ReportFailure = (operation: string, error: unknown, resultCode?: number) => void;

/**
 * What SQLite takes for a file system: one database file. Journals and temporary files are kept in memory by the settings
 * with which the database is opened. The package finds out by their type which methods are asynchronous.
 */
export class BlockVfs extends FacadeVFS {
  /** How long SQLite has waited for the file, in milliseconds. */
  lockWaitTime = 0;
  /**
   * The level SQLite holds now; `jLock` tells by it a first lock from a raised one.
   */
  private lockType: number = Code.SQLITE_LOCK_NONE;

  constructor(
    module: object,
    private readonly file: BlockFile,
    private readonly lock: DatabaseFileLock,
    private readonly reportFailure: ReportFailure,
  ) {
    super("blocks", module);
  }

  override jOpen(_name: string | null, _file: number, flags: number, outFlags: DataView): number {
    // The other methods ignore the file number, so a second file would end up in the same blocks.
    if ((flags & Code.SQLITE_OPEN_MAIN_DB) === 0) return Code.SQLITE_CANTOPEN;
    outFlags.setInt32(0, flags, true);
    return Code.SQLITE_OK;
  }

  override jAccess(_name: string, _flags: number, result: DataView): number {
    // Zero means that no such file exists, so SQLite finds no old journal to roll back.
    result.setInt32(0, 0, true);
    return Code.SQLITE_OK;
  }

  override async jRead(_file: number, target: Uint8Array, position: number): Promise<number> {
    return this.attempt("read", Code.SQLITE_IOERR_READ, async () => {
      const length = await this.file.read(target, position);
      if (length === target.length) return Code.SQLITE_OK;
      // SQLite wants the rest zeroed: 100 bytes asked of an empty file give 100 zeros and a short
      // read, which isn't reported as a failure.
      target.fill(0, length);
      return Code.SQLITE_IOERR_SHORT_READ;
    });
  }

  override async jWrite(_file: number, source: Uint8Array, position: number): Promise<number> {
    return this.attempt("write", Code.SQLITE_IOERR_WRITE, async () => {
      await this.file.write(source, position);
      return Code.SQLITE_OK;
    });
  }

  override jTruncate(_file: number, size: number): number {
    // Changes memory only; the stored blocks past the end go with the next sync.
    this.file.truncate(size);
    return Code.SQLITE_OK;
  }

  override async jSync(): Promise<number> {
    return this.attempt("sync", Code.SQLITE_IOERR_FSYNC, async () => {
      await this.file.sync();
      return Code.SQLITE_OK;
    });
  }

  override jFileSize(_file: number, result: DataView): number {
    result.setBigInt64(0, BigInt(this.file.size), true);
    return Code.SQLITE_OK;
  }

  override async jLock(_file: number, lockType: number): Promise<number> {
    return this.attempt("lock", Code.SQLITE_IOERR_LOCK, async () => {
      // Raising a lock skips this, because `begin` would set the size back to the stored one.
      if (this.lockType === Code.SQLITE_LOCK_NONE) {
        const startedAt = performance.now();
        await this.lock.acquireShared();
        this.lockWaitTime += performance.now() - startedAt;
        await this.file.begin();
      }
      // Levels between shared and exclusive are only noted down.
      if (lockType === Code.SQLITE_LOCK_EXCLUSIVE) this.lock.upgradeToExclusive();
      this.lockType = lockType;
      return Code.SQLITE_OK;
    });
  }

  override jUnlock(_file: number, lockType: number): number {
    if (lockType === Code.SQLITE_LOCK_NONE) {
      // Must come before the release, after which another worker may take the file.
      this.file.end();
      this.lock.releaseShared();
    } else this.lock.downgradeFromExclusive();
    this.lockType = lockType;
    return Code.SQLITE_OK;
  }

  private async attempt(operation: string, failureCode: number, run: () => Promise<number>): Promise<number> {
    try {
      return await run();
    } catch (error) {
      // A full disk gets its own code: a sync that exceeds the quota answers `SQLITE_FULL`, not
      // `SQLITE_IOERR_FSYNC`.
      const isFull = (error as Error | undefined)?.name === "QuotaExceededError";
      const code = isFull ? Code.SQLITE_FULL : failureCode;
      this.reportFailure(operation, error, code);
      return code;
    }
  }
}
