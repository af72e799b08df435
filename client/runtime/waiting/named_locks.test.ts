/*
 * Takes and releases locks by hand in one test, so that the log shows who entered under which name
 * and in what order.
 */
import { expect, test } from "vitest";
import { acquireNamedLock, getHeldLockKeys, withLock } from "./named_locks.ts";

test("a name is held by one at a time, and releasing twice takes nothing from the next holder", async () => {
  const log: string[] = [];
  const release = await acquireNamedLock("a");
  const second = acquireNamedLock("a").then((releaseSecond) => {
    log.push("second");
    return releaseSecond;
  });
  const third = withLock("a", () => log.push("third"));
  await withLock("b", () => log.push("other name"));
  release();
  release();
  const releaseSecond = await second;
  // The first holder's release once more, now that the second holds the lock: if it still worked,
  // the third would enter too early.
  release();
  await Promise.resolve();
  expect(log).toEqual(["other name", "second"]);
  releaseSecond();
  await third;
  expect(log).toEqual(["other name", "second", "third"]);
  expect(getHeldLockKeys()).toEqual([]);
});
