/*
 * Counts how often the question is really asked while callers overlap, fail or replace an answer,
 * and checks which keys stay in the map.
 */
import { expect, test } from "vitest";
import { PromiseMap } from "./promise_map.ts";

test("an answer is shared and kept, a failure only shared", async () => {
  const answers = new PromiseMap<string, string>();
  const asked: string[] = [];
  const ask = (key: string) =>
    answers
      .getOrAsk(key, async () => {
        asked.push(key);
        if (key === "refused") throw new Error("no");
        return key;
      })
      .catch(() => "failure");
  for (let i = 0; i < 2; i++) {
    expect(await Promise.all(["here", "here", "refused", "refused"].map(ask))).toEqual([
      ...["here", "here"],
      ...["failure", "failure"],
    ]);
  }
  // In the second round "here" comes from the map, while "refused" was deleted by its failure and
  // is asked again. Within a round each pair shares one promise, because `getOrAsk` stores it
  // before it settles.
  expect(asked).toEqual(["here", "refused", "refused"]);
});

test("a late failure leaves alone what has taken its place", async () => {
  const answers = new PromiseMap<string, string>();
  const old = Promise.reject(new Error("late"));
  // The second `set` comes before the rejection handler of the first has run. That handler then
  // finds another promise under the key and deletes nothing.
  answers.set("a", old).set("a", Promise.resolve("new"));
  await old.catch(() => {});
  expect(await answers.get("a")).toBe("new");
});

test("the oldest answers go first", () => {
  const answers = new PromiseMap<number, void>(2);
  // With room for 2, setting 3 makes the size 3, and the key inserted first, 1, goes.
  for (const key of [1, 2, 3]) answers.set(key, Promise.resolve());
  expect([...answers.keys()]).toEqual([2, 3]);
});
