/*
 * Pins the storage key of the finished cards to exact hashes, the same one for either order of
 * ids.
 */
import { expect, test } from "vitest";
import { queueFilteredFinishedCardIdsKey } from "./filtered_queue.ts";

test.each([
  [["b", "a"], "38f8f7a6"],
  [["a", "b"], "38f8f7a6"],
  [["hello"], "248bfa47"],
])("what is finished of %j is kept under the hash %s", (cardIds, hash) => {
  expect(queueFilteredFinishedCardIdsKey(cardIds)).toBe(`queueFilteredFinishedCardIds.${hash}`);
});
