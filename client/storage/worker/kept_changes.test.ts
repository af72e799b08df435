/*
 * Checks how `handOverWhatCanBe` narrows down a failure: everything at once, then one by one up to
 * the first bad one, then the rest together.
 */
import { expect, test, vi } from "vitest";
import type { MadeChanges } from "../documents/made_changes.ts";
import { handOverWhatCanBe } from "./kept_changes.ts";

// The columns after the name: ids that make a hand-over fail, ids that come back, and how many
// hand-overs reject.
test.each([
  ["all", "", "", 0],
  ["all but the first", "a", "a", 2],
  ["all but one in the middle", "c", "c", 2],
  ["what comes before the first of two bad ones", "bd", "bcd", 3],
  ["nothing, when nothing can be taken", "abcd", "abcd", 3],
])("of what an earlier page has kept, %s is saved", async (_, bad, refused, failures) => {
  const changes = [..."abcd"].map((clientId) => ({ clientId }) as MadeChanges);
  const handOver = vi.fn(async (some: MadeChanges[]) => {
    // With "bd", abcd fails, a passes, b fails and cd fails together: bcd is left after three
    // failures.
    if (some.some(({ clientId }) => bad.includes(clientId))) throw new TypeError("fault");
  });
  const left = await handOverWhatCanBe(changes, handOver);
  expect(left.map(({ clientId }) => clientId).join("")).toBe(refused);
  // Each costs a heavy worker, and a fourth one would end the page.
  const results = await Promise.allSettled(handOver.mock.results.map(({ value }) => value));
  expect(results.filter(({ status }) => status === "rejected")).toHaveLength(failures);
});
