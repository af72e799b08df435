/*
 * Lets the SQLite engine read a database through `FileContent.read` without holding the whole file
 * in memory. `jRead` puts each request together from blocks of 1 MiB, and `block` keeps the 16
 * used last, so at most 16 MiB stay between calls. Answers other than the return code are written
 * little-endian into the `DataView` that the engine passes.
 */
import { FacadeVFS } from "@journeyapps/wa-sqlite/src/FacadeVFS.js";
import * as Code from "@journeyapps/wa-sqlite/src/sqlite-constants.js";

/** A file whose content is read piece by piece, while the thread waits. */
export interface FileContent {
  size: number;
  /**
   * `end` is exclusive, and `ReadOnlyFile` asks for nothing beyond `size`.
   */
  read(start: number, end: number): Uint8Array;
}

/** The engine asks for pages of some kilobytes, mostly one after another. */
const BLOCK_BYTES = 2 ** 20;
const KEPT_BLOCKS = 16;

/** What the engine takes for a disk with this one file on it. */
export class ReadOnlyFile extends FacadeVFS {
  private readonly blocks = new Map<number, Uint8Array>();

  constructor(
    module: object,
    private readonly content: FileContent,
  ) {
    super("read-only", module);
  }

  override jOpen(_name: string | null, _file: number, flags: number, outFlags: DataView): number {
    // Journals and temporary files are refused, as there is just the one database.
    if ((flags & Code.SQLITE_OPEN_MAIN_DB) === 0) return Code.SQLITE_CANTOPEN;
    outFlags.setInt32(0, Code.SQLITE_OPEN_READONLY, true);
    return Code.SQLITE_OK;
  }

  override jAccess(_name: string, _flags: number, result: DataView): number {
    // Zero means that no such file exists, so the engine finds no journal beside the database.
    result.setInt32(0, 0, true);
    return Code.SQLITE_OK;
  }

  override jRead(_file: number, target: Uint8Array, position: number): number {
    let length = 0;
    // A request may cross blocks: 4096 bytes from position 1,046,528 take 2048 from block 0, where
    // `subarray` stops at the block's end, and 2048 from block 1.
    while (length < target.length && position + length < this.content.size) {
      const at = position + length;
      const block = this.block(Math.floor(at / BLOCK_BYTES));
      const piece = block.subarray(at % BLOCK_BYTES, (at % BLOCK_BYTES) + target.length - length);
      target.set(piece, length);
      length += piece.length;
    }
    if (length === target.length) return Code.SQLITE_OK;
    // SQLite expects the missing rest of a short read to be zeros.
    target.fill(0, length);
    return Code.SQLITE_IOERR_SHORT_READ;
  }

  override jFileSize(_file: number, result: DataView): number {
    result.setBigInt64(0, BigInt(this.content.size), true);
    return Code.SQLITE_OK;
  }

  private block(index: number): Uint8Array {
    const start = index * BLOCK_BYTES;
    const block = this.blocks.get(index) ?? this.content.read(start, Math.min(start + BLOCK_BYTES, this.content.size));
    // Taking the block out and putting it back moves it to the end of the map's order, so the
    // first key is the one unused for longest.
    this.blocks.delete(index);
    this.blocks.set(index, block);
    if (this.blocks.size > KEPT_BLOCKS) this.blocks.delete(this.blocks.keys().next().value!);
    return block;
  }
}
