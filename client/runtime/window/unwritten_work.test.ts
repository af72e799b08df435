/*
 * Checks that writing reaches all registered works although one fails, and goes on to works that
 * are added meanwhile.
 */
import { expect, test } from "vitest";
import { unwrittenWork } from "./unwritten_work.ts";

test("work that cannot be written keeps no other from being written, and is told of", async () => {
  const written: string[] = [];
  const remove = [
    unwrittenWork.add({ has: () => true, write: () => Promise.reject(new Error("full")), question: () => "Stay?" }),
    unwrittenWork.add({ has: () => true, write: async () => void written.push("strokes") }),
    unwrittenWork.add({ has: () => false, write: async () => void written.push("nothing new") }),
  ];
  expect(unwrittenWork.questions()).toEqual(["Stay?"]);
  await expect(unwrittenWork.write()).rejects.toThrow("full");
  // The third work answers false to `has`, so its `write` is not called.
  expect(written).toEqual(["strokes"]);
  // The list belongs to the module: works left on it would fail the next test's write as well.
  for (const each of remove) each();
  expect(unwrittenWork.has()).toBe(false);
});

test("what comes of a work is written, too", async () => {
  const done: string[] = [];
  const wait = () => new Promise((resolve) => setTimeout(resolve, 5));
  const looking = unwrittenWork.during(
    wait().then(() => void unwrittenWork.during(wait().then(() => done.push("imported")))),
  );
  // The import is registered while the first round waits, so a second round finds it.
  await unwrittenWork.write();
  expect(done).toEqual(["imported"]);
  await looking;
});
