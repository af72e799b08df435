/*
 * Checks the order in which a flag serves its waiters, and what they get when runs overlap or
 * fail. The tests start several calls in the same turn with steps that stay open for a tick, then
 * compare the log and the results. The last two look at the flag's value itself, for those who
 * wait for it and for reactive readers.
 */
import { expect, test } from "vitest";
import { Tracker } from "../signals/tracker.ts";
import { waitOneTick } from "./sleep.ts";
import { WaitableFlag } from "./waitable_flag.ts";

/**
 * Each step logs its beginning and its end with a tick in between, so two steps that overlap would
 * show as two beginnings in a row.
 */
function makeSteps(): { log: string[]; step: (name: string, fails?: boolean) => () => Promise<string> } {
  const log: string[] = [];
  const step =
    (name: string, fails = false) =>
    async () => {
      log.push(`${name} begins`);
      await waitOneTick();
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  return { log, step };
}

test("locks are served one after another in the order of the calls, also after a failure", async () => {
  const flag = new WaitableFlag("lock");
  const { log, step } = makeSteps();
  const results = await Promise.allSettled([
    flag.withLock(step("a")),
    flag.withLock(step("b", true)),
    flag.waitUntilFalse().then(() => log.push("free")),
    flag.withLock(step("c")),
  ]);
  // The wait for false was called before "c" asked for the lock, yet it ends last: a lock handed
  // to the next in line does not count as free.
  expect(log).toEqual(["a begins", "a ends", "b begins", "b ends", "c begins", "c ends", "free"]);
  expect(results.map((result) => result.status)).toEqual(["fulfilled", "rejected", "fulfilled", "fulfilled"]);
  expect(flag.triggered).toBe(false);
});

test("calls during a shared run share one further run, with the function of the first of them", async () => {
  const flag = new WaitableFlag("shared");
  const { log, step } = makeSteps();
  const results = await Promise.all(["a", "b", "c", "d"].map((name) => flag.runOneSimultaneously(step(name))));
  // "b", "c" and "d" arrive while "a" runs. They share one run with the function of "b", so the
  // functions of "c" and "d" are never called.
  expect(results).toEqual(["a", "b", "b", "b"]);
  expect(log).toEqual(["a begins", "a ends", "b begins", "b ends"]);
});

test("a failing shared run fails for all who shared it and does not block the next one", async () => {
  const flag = new WaitableFlag("shared");
  const { step } = makeSteps();
  const results = await Promise.allSettled([
    flag.runOneSimultaneously(step("a", true)),
    flag.runOneSimultaneously(step("b", true)),
    flag.runOneSimultaneously(step("c")),
  ]);
  // The function of "c" would have succeeded, but "c" shares the run of "b" and gets its error.
  // The status check comes first because a fulfilled result has no reason; it would give false
  // here.
  expect(results.map((result) => result.status === "rejected" && result.reason.message)).toEqual(["a", "b", "b"]);
  expect(await flag.runOneSimultaneously(step("d"))).toBe("d");
});

test("runIfNotTrue leaves out what already runs", async () => {
  const flag = new WaitableFlag("once");
  const { log, step } = makeSteps();
  // The second call does not wait for the first: it answers undefined, and its function is not
  // called.
  expect(await Promise.all([flag.runIfNotTrue(step("a")), flag.runIfNotTrue(step("b"))])).toEqual(["a", undefined]);
  expect(log).toEqual(["a begins", "a ends"]);
});

test("whoever waits for true goes on waiting when the flag has flipped back before its turn", async () => {
  const flag = new WaitableFlag("flip");
  let woken = false;
  void flag.waitUntilTrue().then(() => {
    woken = true;
  });
  flag.set(true);
  // Up and down within one turn, before a promise callback can run: by the time the waiter could
  // go on, the flag is false again.
  flag.set(false);
  await waitOneTick();
  expect(woken).toBe(false);
  flag.set(true);
  await waitOneTick();
  expect(woken).toBe(true);
});

test("reactive readers see each change, but not a lock that passes from one holder to the next", async () => {
  const flag = new WaitableFlag("watched");
  const seen: boolean[] = [];
  const computation = Tracker.autorun(() => void seen.push(flag.getReactive()), "test");
  const { step } = makeSteps();
  await Promise.all([flag.withLock(step("a")), flag.withLock(step("b"))]);
  Tracker.flush();
  computation.stop();
  // The first false is the value before the locks. Two locks then give a single true, because the
  // flag stays up while "a" hands over to "b".
  expect(seen).toEqual([false, true, false]);
});
