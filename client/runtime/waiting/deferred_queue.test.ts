/*
 * Checks how a queue hands over what waited once its handler is set.
 */
import { expect, test } from "vitest";
import { DeferredQueue } from "./deferred_queue.ts";

test("what waited is handed over in order and whole, also when a handler fails on some of it", () => {
  const queue = new DeferredQueue<number>();
  const handled: number[] = [];
  for (const item of [1, 2, 3]) queue.enqueueDeferred(item);
  const handle = (item: number) => {
    handled.push(item);
    if (item < 3) throw new Error(`item ${item}`);
  };
  // Items 1 and 2 both fail, yet 3 is still handled, and the first error is thrown.
  expect(() => queue.setDeferredHandler(handle)).toThrow("item 1");
  // The handler stays set although the call threw, so 4 doesn't wait.
  queue.enqueueDeferred(4);
  expect(handled).toEqual([1, 2, 3, 4]);
});
