/*
 * Tests the storage locks in real browser windows, by asking navigator.locks who holds what or by
 * timing how long an acquire has to wait. The tests share one browser, and the reset before each
 * gives a fresh profile without locks or local storage of the last one. Functions passed to
 * evaluate run inside the page, so they reach the locks through its global storage and see no
 * variables of the test.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { StorageBrowser } from "./storage_browser.ts";

let browser: StorageBrowser;
beforeAll(async () => {
  browser = await StorageBrowser.start();
});
beforeEach(() => browser.reset());
afterAll(() => browser?.stop());

test("a hold that is given back and taken again in one task is a real one", async () => {
  const window = await browser.openWindow();
  const heldWhileRunning = await window.evaluate(async () => {
    const lock = storage.tabWriteSharedLock;
    const isHeld = async () => {
      const { held } = await navigator.locks.query();
      return held!.some(({ name }) => name === "write_lock");
    };
    const seen: boolean[] = [];
    for (let round = 0; round < 20; round++) {
      await lock.acquire({ mode: "shared" });
      // Not awaited, so that the next acquire is requested while this release is still under way.
      void lock.release();
      await lock.acquire({ mode: "shared" });
      seen.push(await isHeld());
      await lock.release();
      seen.push(!(await isHeld()));
    }
    return seen;
  });
  // Each of the 20 rounds adds two entries, one for being held after the acquire and one for being
  // free after the release.
  expect(heldWhileRunning).toEqual(Array(40).fill(true));
});

test("a window waits for the heavy worker, however long it holds a lock and whatever a crashed window has left", async () => {
  const window = await browser.openWindow();
  const waited = await window.evaluate(async () => {
    // Traces of a client that no longer exists, with a time long past. They must not mislead the
    // window about the worker's hold.
    localStorage.setItem("tiny_graph_initialize_ids.time", "1");
    localStorage.setItem("tiny_graph_initialize_ids.clientId", "gone");
    const worker = await storage.getHeavyWorker();
    const startedAt = Date.now();
    const held = worker.holdLock(2500);
    // Lets the worker take its lock first; otherwise the window could get it without any wait.
    await new Promise((resolve) => setTimeout(resolve, 100));
    await storage.tinyGraphInitializeIdsSharedLock.withLock(() => {});
    // The worker's hold must not have been broken.
    await held;
    return Date.now() - startedAt;
  });
  expect(waited).toBeGreaterThanOrEqual(2500);
});

test("a worker whose own lock the browser breaks holds it again: without it every window would take it for ended", async () => {
  const window = await browser.openWindow();
  await window.evaluate(() => storage.getHeavyWorker());
  const holder = () =>
    window.evaluate(async () => {
      const { held = [] } = await navigator.locks.query();
      return held.find(({ mode, name }) => mode === "exclusive" && name!.startsWith("open_worker_"));
    });
  await expect.poll(holder).toBeDefined();
  const before = await holder();
  // Stealing breaks the worker's hold, and the empty callback gives the lock back at once, so the
  // worker can take it again.
  await window.evaluate((name) => navigator.locks.request(name!, { steal: true }, () => {}), before!.name);
  await expect.poll(holder).toEqual(before);
});

test("a lock is stolen from a window that hangs, counted from its last sign of life, and falls free with one that closes", async () => {
  const [holder, waiter, third] = [await browser.openWindow(), await browser.openWindow(), await browser.openWindow()];
  const hold = async () => {
    const lock = new storage.SharedLock("test_lock", 1500);
    await lock.acquire();
    return Date.now();
  };
  await holder.evaluate(hold);
  // Signs of life keep the waiting window from stealing.
  const stolen = waiter.evaluate(hold);
  // Longer than the 1500 ms of the lock: if the time ran from the acquire, the waiter would have
  // stolen it by now and stolenAfter would be negative.
  await new Promise((resolve) => setTimeout(resolve, 2500));
  const hangsFrom = await holder.evaluate(() => {
    // The loop blocks the window's thread for 4 seconds. The timer lets evaluate answer with the
    // starting time before that.
    setTimeout(() => {
      for (const end = Date.now() + 4000; Date.now() < end; );
    }, 0);
    return Date.now();
  });
  const stolenAfter = (await stolen) - hangsFrom;
  expect(stolenAfter).toBeGreaterThan(1000);
  // Below the 4000 ms of the hang, so the lock was stolen during it and not given back after it.
  expect(stolenAfter).toBeLessThan(3000);

  const granted = third.evaluate(hold);
  const closedAt = Date.now();
  await waiter.close();
  // Less than the 1500 ms after which a lock is stolen, so it must have fallen free through the
  // closing.
  expect((await granted) - closedAt).toBeLessThan(1000);
});

test("windows are counted, workers are not", async () => {
  const windows = [await browser.openWindow(), await browser.openWindow(), await browser.openWindow()];
  await windows[0].evaluate(() => storage.getHeavyWorker());
  await expect
    .poll(() => windows[0].evaluate(() => storage.getNumOpenTabs()))
    .toEqual({ openTabs: 3, openOtherTabs: 2 });
});
