/*
 * Holds each job open until the test ends or fails it, so that the number of jobs begun shows when
 * `someAtOnce` lets the next one in. One test follows the limit and the order of results, the
 * other what a failure stops.
 */
import { expect, test } from "vitest";
import { someAtOnce } from "./some_at_once.ts";

/** Jobs that are finished by hand, in the order in which they began. */
function startJobs(count: number, items: readonly string[]) {
  const begun: { item: string; end(): void; fail(): void }[] = [];
  const all = someAtOnce(
    count,
    items,
    (item) =>
      new Promise<string>((resolve, reject) =>
        begun.push({ item, end: () => resolve(item.toUpperCase()), fail: () => reject(new Error(item)) }),
      ),
  );
  const names = () => begun.map(({ item }) => item).join("");
  return { all, begun, names };
}

test("as many as allowed run at a time, and results come in the order of the items", async () => {
  const { all, begun, names } = startJobs(2, ["a", "b", "c", "d"]);
  // No wait is needed before this: the runners take their first items synchronously, within the
  // call itself.
  expect(names()).toBe("ab");
  begun[1]!.end();
  await expect.poll(names).toBe("abc");
  begun[2]!.end();
  await expect.poll(names).toBe("abcd");
  // Ends "b" and "c" a second time, which does nothing to a promise that has settled.
  for (const { end } of begun) end();
  expect(await all).toEqual(["A", "B", "C", "D"]);
});

test("a failure begins nothing new, and is told when the others have ended", async () => {
  const { all, begun, names } = startJobs(2, ["a", "b", "c"]);
  let hasEnded = false;
  const ended = all.finally(() => {
    hasEnded = true;
  });
  begun[0]!.fail();
  // A timer fires after the pending promise callbacks, so "c" would have begun by now if the
  // failure had not closed the shared items.
  await new Promise((resolve) => setTimeout(resolve));
  expect([hasEnded, names()]).toEqual([false, "ab"]);
  begun[1]!.end();
  await expect(ended).rejects.toThrow("a");
  expect(names()).toBe("ab");
});
