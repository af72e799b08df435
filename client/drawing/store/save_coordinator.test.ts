/*
 * These tests drive the coordinator through changes to a real store, on a fake clock that moves
 * only when a test advances it. Each finished write becomes one string in `saved`, with + before a
 * changed item and - before a deleted one, so the list shows what was written, in what order and
 * in how many writes.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { box, stroke } from "../items/test_items.ts";
import { DrawingCanvasStore } from "./canvas_store.ts";
import { DrawingSaveCoordinator, type DrawingSaveRecord } from "./save_coordinator.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open(write: (record: DrawingSaveRecord) => Promise<void> = async () => {}, mustWait = () => false) {
  const store = new DrawingCanvasStore();
  const saved: string[] = [];
  const coordinator = new DrawingSaveCoordinator({
    store,
    mustWait,
    // The entry is added only after the given write has succeeded, so one that fails or still runs
    // leaves no trace in `saved`.
    write: async (record) => {
      await write(record);
      const { changedItems, deletedItemIds } = record;
      saved.push([...changedItems.map(({ _id }) => `+${_id}`), ...deletedItemIds.map((id) => `-${id}`)].join(""));
    },
  });
  return { store, coordinator, saved };
}

test("strokes are saved once the hand rests, and after five seconds all the same", async () => {
  const { store, coordinator, saved } = open();
  for (const id of "abc") {
    store.addItem(stroke(id));
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(saved).toEqual([]);
  await vi.advanceTimersByTimeAsync(700);
  expect(saved).toEqual(["+a+b+c"]);
  // A second between strokes is too short to count as rest, and flushDeferredSave does not write
  // at once. The save comes between five and six seconds after stroke 0, when stroke 5 is in and
  // stroke 6 is not.
  for (let i = 0; i < 7; i++) {
    store.addItem(stroke(`${i}`));
    coordinator.flushDeferredSave();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(saved[1]).toBe("+0+1+2+3+4+5");
});

test("words are saved while somebody types on without a pause", async () => {
  const { store, saved } = open();
  store.addItem(box("note"));
  // Seven seconds of changes, 500 ms apart, leave room for exactly one write.
  for (let i = 0; i < 14; i++) {
    await vi.advanceTimersByTimeAsync(500);
    store.updateItem("note", { text: [`${i}`] });
  }
  expect(saved).toEqual(["+note"]);
});

test("what could not be written is written later, once, as it is then", async () => {
  let isFull = true;
  const { store, coordinator, saved } = open(async () => {
    if (isFull) throw new Error("full");
  });
  store.addItems([stroke("a"), stroke("b")]);
  await expect(coordinator.flushPendingSaveWork()).rejects.toThrow("full");
  expect(coordinator.hasUnsavedWork()).toBe(true);
  // The failed write leaves both strokes pending. By the next attempt a is gone, so it counts as a
  // deletion while b is still a change.
  store.removeItem("a");
  isFull = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect([saved, coordinator.hasUnsavedWork()]).toEqual([["+b-a"], false]);
});

test("the last action decides: deleted and back again is no deletion, and what comes from storage is not saved", async () => {
  const { store, saved } = open();
  store.applyFromStorage(() => store.addItem(stroke("a")));
  const a = store.getItem("a")!;
  store.removeItem("a");
  store.addItem(a);
  await vi.advanceTimersByTimeAsync(2000);
  expect(saved).toEqual(["+a"]);
});

test("whoever asks for all to be written waits for what another has begun to write", async () => {
  const { store, coordinator, saved } = open(() => new Promise((done) => setTimeout(done, 100)));
  store.addItem(stroke("a"));
  await vi.advanceTimersByTimeAsync(1250);
  store.addItem(stroke("b"));
  // The write of a has begun by itself before b is added. Both calls read `saved` at the moment
  // they resolve, so one that returned too early would lack an entry, and a second write of b
  // would show as another.
  const seen = [0, 0].map(() => coordinator.flushPendingSaveWork().then(() => saved.join(" ")));
  await vi.advanceTimersByTimeAsync(500);
  expect(await Promise.all(seen)).toEqual(["+a +b", "+a +b"]);
});

test("a finger that seems to lie on the canvas for ever keeps no stroke from the notes", async () => {
  const { store, saved } = open(undefined, () => true);
  store.addItem(stroke("a"));
  // mustWait never gives way here, so only an upper limit, between 20 and 32 seconds, can let the
  // save through.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(saved).toEqual([]);
  await vi.advanceTimersByTimeAsync(12_000);
  expect(saved).toEqual(["+a"]);
});

test("new pages are not taken for stored ones before they are: the old ones would come back", async () => {
  let finish = () => {};
  const { coordinator } = open(() => new Promise((resolve) => (finish = resolve)));
  coordinator.markPagesChanged();
  // `finish` is replaced only when write is called. That must happen before flushPendingSaveWork
  // returns its promise, or finish() would do nothing and the await would never end.
  const writing = coordinator.flushPendingSaveWork();
  expect(coordinator.hasUnsavedPages()).toBe(true);
  finish();
  await writing;
  expect(coordinator.hasUnsavedPages()).toBe(false);
});
