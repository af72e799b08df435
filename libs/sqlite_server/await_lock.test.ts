/*
 * Checks the order of waiters, the timeout and the final release of the lock in a single run with
 * four takers.
 */
import { expect, test } from "vitest";
import { KessaroAwaitLock } from "./await_lock.ts";

test("who gives up waiting is passed over, and the lock stays held until the last has let go", async () => {
  const lock = new KessaroAwaitLock();
  const taken: string[] = [];
  const take = (name: string, timeout?: number) => lock.acquireAsync(timeout).then(() => taken.push(name));
  await take("a");
  const impatient = take("b", 1);
  const others = [take("c"), take("d", 60_000)];
  await expect(impatient).rejects.toThrow("Timed out waiting for lock");
  // The timeout of `b` must not free the lock, which `a` still holds.
  expect(lock.tryAcquire()).toBe(false);
  lock.release();
  await others[0];
  expect(taken).toEqual(["a", "c"]);
  lock.release();
  await others[1];
  lock.release();
  expect([taken, lock.acquired]).toEqual([["a", "c", "d"], false]);
  expect(() => lock.release()).toThrow("Cannot release an unacquired lock");
});
