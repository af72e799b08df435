import { generateId } from "../ids/document_id.ts";
import { BLOCKS_RECORD, FileStores, openDatabaseFileStore } from "./file_store.ts";
import { resultOf } from "./request_result.ts";

/** Also SQLite's page size: a page is written as one block. */
export const BLOCK_SIZE = 16_384;
/** A transaction that has written more than this goes on in the other store. */
const MAX_PENDING_BLOCKS = 4096;
/** Whoever reads a table meets its blocks one after the other. */
const BLOCKS_READ_AHEAD = 16;
const MAX_READ_AHEAD = 256;
const STATE_RECORD = "state";
const { FIRST, METADATA, SECOND } = FileStores;

interface Block {
  offset: number;
  data: Uint8Array<ArrayBuffer>;
}

interface FileState {
  size: number;
  /** Who has written last. Somebody whose lock was stolen may not write any more. */
  owner: string;
}

/**
 * A database file in IndexedDB. What is written between two `sync` calls is stored in one transaction of IndexedDB, all of it
 * or nothing: so a transaction of SQLite needs no journal, whenever the worker dies.
 */
export class BlockFile {
  size = 0;
  private readonly owner = generateId();
  /** The store with the file's blocks. The other one holds what a long transaction has written so far. */
  private blocks: string = FIRST;
  private readonly pending = new Map<number, Uint8Array<ArrayBuffer>>();
  private readonly spilled = new Set<number>();
  private readonly readAhead = new Map<number, Uint8Array<ArrayBuffer>>();
  private lastMissed = -1;

  constructor(
    private readonly store: IDBDatabase,
    private readonly maxPendingBlocks = MAX_PENDING_BLOCKS,
  ) {}

  /** Called with the lock of the file, before anything is read: another worker may have written meanwhile. */
  async begin(): Promise<void> {
    const transaction = this.store.transaction([FIRST, SECOND, METADATA], "readwrite");
    const metadata = transaction.objectStore(METADATA);
    const blocks = metadata.get(BLOCKS_RECORD);
    const state = metadata.get(STATE_RECORD);
    state.onsuccess = () => {
      const stored: FileState = state.result?.value ?? { size: 0, owner: "" };
      this.blocks = blocks.result.value;
      this.size = stored.size;
      if (stored.owner === this.owner) return;
      this.forget();
      metadata.put({ key: STATE_RECORD, value: { ...stored, owner: this.owner } satisfies FileState });
      // Left by a worker that died in a long transaction.
      transaction.objectStore(this.otherBlocks).clear();
    };
    await finished(transaction);
  }

  /** Fills the target from that place in the file and answers how many bytes there were. */
  async read(target: Uint8Array, position: number): Promise<number> {
    const end = Math.min(position + target.length, this.size);
    for (let at = position; at < end; ) {
      const offset = at - (at % BLOCK_SIZE);
      const block = this.pending.get(offset) ?? this.readAhead.get(offset) ?? (await this.fetch(offset));
      const part = block.subarray(at - offset, Math.min(BLOCK_SIZE, end - offset));
      target.set(part, at - position);
      at += part.length;
    }
    return Math.max(0, end - position);
  }

  async write(source: Uint8Array, position: number): Promise<void> {
    const end = position + source.length;
    for (let at = position; at < end; ) {
      const offset = at - (at % BLOCK_SIZE);
      const partEnd = Math.min(offset + BLOCK_SIZE, end);
      let block = this.pending.get(offset);
      if (!block) {
        const isWhole = at === offset && partEnd === offset + BLOCK_SIZE;
        const known =
          isWhole || offset >= this.size ? undefined : (this.readAhead.get(offset) ?? (await this.fetch(offset)));
        block = new Uint8Array(BLOCK_SIZE);
        if (known) block.set(known);
        this.pending.set(offset, block);
      }
      block.set(source.subarray(at - position, partEnd - position), at - offset);
      at = partEnd;
    }
    this.size = Math.max(this.size, end);
    if (this.pending.size > this.maxPendingBlocks) await this.spill();
  }

  truncate(size: number): void {
    this.size = size;
    for (const blocks of [this.pending, this.spilled, this.readAhead])
      for (const offset of blocks.keys()) if (offset >= size) blocks.delete(offset);
  }

  /** Stores what was written. It fails, and stores nothing, when another worker has become the owner. */
  async sync(): Promise<void> {
    const transaction = this.store.transaction([FIRST, SECOND, METADATA], "readwrite", { durability: "strict" });
    const metadata = transaction.objectStore(METADATA);
    const reading = metadata.get(STATE_RECORD);
    let isOwner = true;
    let blocks = this.blocks;
    reading.onsuccess = () => {
      isOwner = reading.result.value.owner === this.owner;
      if (!isOwner) return transaction.abort();
      if (this.isWrittenAnew()) blocks = this.putOtherInPlace(transaction);
      else this.storeBlocks(transaction);
      metadata.put({ key: STATE_RECORD, value: { size: this.size, owner: this.owner } satisfies FileState });
    };
    await finished(transaction).catch((error) => {
      throw isOwner ? error : new Error("Another worker has taken over the database file");
    });
    this.blocks = blocks;
    for (const [offset, data] of this.pending) if (this.readAhead.has(offset)) this.readAhead.set(offset, data);
    for (const offset of this.spilled) this.readAhead.delete(offset);
    this.pending.clear();
    this.spilled.clear();
  }

  /** Called before the lock is given back. What is still not stored belongs to a transaction that failed. */
  end(): void {
    if (this.pending.size + this.spilled.size > 0) this.forget();
  }

  private forget(): void {
    this.pending.clear();
    this.spilled.clear();
    this.readAhead.clear();
  }

  private get otherBlocks(): string {
    return this.blocks === FIRST ? SECOND : FIRST;
  }

  private storeBlocks(transaction: IDBTransaction): void {
    const file = transaction.objectStore(this.blocks);
    const other = transaction.objectStore(this.otherBlocks);
    for (const [offset, data] of this.pending) file.put({ offset, data } satisfies Block);
    file.delete(IDBKeyRange.lowerBound(this.size));
    if (this.spilled.size === 0) return;
    const copying = other.openCursor();
    copying.onsuccess = () => {
      const cursor = copying.result;
      if (!cursor) return void other.clear();
      const { offset } = cursor.value as Block;
      if (this.spilled.has(offset) && !this.pending.has(offset)) file.put(cursor.value);
      cursor.continue();
    };
  }

  /** Whether a long transaction has written every block, as the first import does: then nothing needs to be copied. */
  private isWrittenAnew(): boolean {
    if (this.spilled.size === 0) return false;
    for (let offset = 0; offset < this.size; offset += BLOCK_SIZE)
      if (!this.pending.has(offset) && !this.spilled.has(offset)) return false;
    return true;
  }

  /** Answers the store that the file is in from now on. */
  private putOtherInPlace(transaction: IDBTransaction): string {
    const other = transaction.objectStore(this.otherBlocks);
    for (const [offset, data] of this.pending) other.put({ offset, data } satisfies Block);
    other.delete(IDBKeyRange.lowerBound(this.size));
    transaction.objectStore(this.blocks).clear();
    transaction.objectStore(METADATA).put({ key: BLOCKS_RECORD, value: this.otherBlocks });
    return this.otherBlocks;
  }

  private async spill(): Promise<void> {
    const transaction = this.store.transaction(this.otherBlocks, "readwrite");
    const other = transaction.objectStore(this.otherBlocks);
    for (const [offset, data] of this.pending) other.put({ offset, data } satisfies Block);
    await finished(transaction);
    for (const offset of this.pending.keys()) {
      this.spilled.add(offset);
      this.readAhead.delete(offset);
    }
    this.pending.clear();
  }

  private async fetch(offset: number): Promise<Uint8Array<ArrayBuffer>> {
    const isSpilled = this.spilled.has(offset);
    const store = this.store
      .transaction(isSpilled ? this.otherBlocks : this.blocks)
      .objectStore(isSpilled ? this.otherBlocks : this.blocks);
    const isInOrder = !isSpilled && offset === this.lastMissed + BLOCK_SIZE;
    const count = isInOrder ? BLOCKS_READ_AHEAD : 1;
    const found: Block[] = await resultOf(store.getAll(IDBKeyRange.lowerBound(offset), count));
    if (found[0]?.offset !== offset) throw new Error("A block of the database file is missing");
    if (!isSpilled) {
      this.lastMissed = found.at(-1)!.offset;
      if (this.readAhead.size > MAX_READ_AHEAD) this.readAhead.clear();
      for (const { offset, data } of found) if (!this.spilled.has(offset)) this.readAhead.set(offset, data);
    }
    return found[0].data;
  }
}

function finished(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error("The transaction was aborted"));
  });
}

/** How much room the file of a database takes, in bytes. */
export async function getRawDbSize(databaseName: string): Promise<number> {
  const ignore = () => {};
  const store = await openDatabaseFileStore(databaseName, ignore, ignore);
  try {
    const transaction = store.transaction([FIRST, SECOND, METADATA]);
    const { value: blocks } = await resultOf(transaction.objectStore(METADATA).get(BLOCKS_RECORD));
    return BLOCK_SIZE * (await resultOf(transaction.objectStore(blocks).count()));
  } finally {
    store.close();
  }
}
