/*
 * Tests the block file against an IndexedDB in memory, which the first import puts into the global
 * scope. Random steps run on a file and on a plain buffer side by side, and both must agree after
 * each step. The other tests let two owners compete for one store, and reopen and delete a store.
 * Databases outlive a single test, so each has its own name.
 */
import "fake-indexeddb/auto";
import fc from "fast-check";
import { expect, test } from "vitest";
import { BLOCK_SIZE, BlockFile, getRawDbSize } from "./block_file.ts";
import { openDatabaseFileStore } from "./file_store.ts";

/**
 * So low that spilling happens often: a write of three blocks still fits, a fourth pending block
 * goes to the other store.
 */
const FEW_BLOCKS = 3;
const BLOCKS = 10;
const open = (name: string) =>
  openDatabaseFileStore(
    name,
    () => {},
    () => {},
  );

/**
 * The weights add up to 14, so 8 of 14 steps write on average. Bytes start at 1, which keeps
 * written data distinct from zeros that were never filled.
 */
const step = fc.oneof(
  {
    weight: 8,
    arbitrary: fc.record({
      do: fc.constant("write" as const),
      block: fc.integer({ min: 0, max: BLOCKS }),
      /** Whole blocks, as SQLite writes them, and parts that reach into the next one. */
      length: fc.constantFrom(BLOCK_SIZE, 100, 3 * BLOCK_SIZE, BLOCK_SIZE + 7),
      byte: fc.integer({ min: 1, max: 255 }),
    }),
  },
  { weight: 3, arbitrary: fc.record({ do: fc.constant("sync" as const) }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant("give up" as const) }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant("worker dies" as const) }) },
  {
    weight: 1,
    arbitrary: fc.record({ do: fc.constant("truncate" as const), block: fc.integer({ min: 0, max: BLOCKS }) }),
  },
);

test("a file holds what was written, and after a failure or the worker's death what was stored last", async () => {
  let run = 0;
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 30 }), async (steps) => {
      const store = await open(`run${++run}`);
      let file = new BlockFile(store, FEW_BLOCKS);
      await file.begin();
      let content = Buffer.alloc(0);
      // Both names may share one buffer, because each step that changes the content makes a new
      // one.
      let stored = content;
      for (const step of steps) {
        // A block drawn beyond the end moves back to the last place without a gap: after 100 bytes
        // block 7 is written at 0, after two whole blocks at 32,768.
        if (step.do === "write") {
          // SQLite leaves no gaps.
          const position = Math.min(step.block * BLOCK_SIZE, content.length - (content.length % BLOCK_SIZE));
          const bytes = Buffer.alloc(step.length, step.byte);
          await file.write(bytes, position);
          const grown = Buffer.alloc(Math.max(content.length, position + bytes.length));
          content.copy(grown);
          bytes.copy(grown, position);
          content = grown;
        } else if (step.do === "truncate") {
          // Never beyond the end: `truncate` only sets the size, and a read in the added part
          // would find its block missing.
          const size = Math.min(step.block * BLOCK_SIZE, content.length);
          file.truncate(size);
          content = Buffer.from(content.subarray(0, size));
        } else if (step.do === "sync") {
          await file.sync();
          stored = content;
        } else {
          // Ending drops unsynced blocks, and `begin` takes the size back from the store, which
          // also undoes a truncation. A new `BlockFile` has another owner id, so its `begin`
          // clears spilled blocks left in the other store.
          file.end();
          if (step.do === "worker dies") file = new BlockFile(store, FEW_BLOCKS);
          await file.begin();
          content = stored;
        }
        // Five bytes too many, so that the read has to stop at the end of the file.
        const target = new Uint8Array(content.length + 5);
        expect(await file.read(target, 0)).toBe(content.length);
        expect(content.compare(target.subarray(0, content.length))).toBe(0);
      }
      store.close();
    }),
    { numRuns: 100 },
  );
});

test("a worker that has lost the file stores nothing any more", async () => {
  const store = await open("stolen");
  // No lock is taken here, so both can begin, as after a stolen lock.
  const [slow, other] = [new BlockFile(store), new BlockFile(store)];
  await slow.begin();
  await slow.write(new Uint8Array(BLOCK_SIZE).fill(1), 0);
  await other.begin();
  await other.write(new Uint8Array(BLOCK_SIZE).fill(2), 0);
  await other.sync();
  expect(await getRawDbSize("stolen")).toBe(BLOCK_SIZE);
  await expect(slow.sync()).rejects.toThrow("Another worker has taken over");
  slow.end();
  // Reads look at pending blocks first, so the 2 below also shows that the 1 from `slow` is gone.
  await slow.begin();
  const target = new Uint8Array(1);
  await slow.read(target, 0);
  expect(target[0]).toBe(2);
});

test("an existing store is opened as it is, and closed when somebody deletes it", async () => {
  const first = await open("again");
  await new Promise<void>((resolve) => {
    const writing = first.transaction("metadata", "readwrite");
    // A mark that would be lost if the second opening set up the records anew.
    writing.objectStore("metadata").put({ key: "blocks", value: "otherBlocks" });
    writing.oncomplete = () => resolve();
  });
  first.close();
  const told: string[] = [];
  const second = await openDatabaseFileStore(
    "again",
    () => told.push("terminated"),
    () => told.push("blocking"),
  );
  const reading = second.transaction("metadata").objectStore("metadata").get("blocks");
  await new Promise((resolve) => (reading.onsuccess = resolve));
  expect(reading.result.value).toBe("otherBlocks");
  const deleting = indexedDB.deleteDatabase("sqlite-again");
  // Deletion succeeds only once all connections are closed. The test doesn't close `second`
  // itself, so getting here shows that the store's own handling did.
  await new Promise((resolve) => (deleting.onsuccess = resolve));
  expect(told).toEqual(["blocking"]);
});
