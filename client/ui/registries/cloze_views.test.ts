/*
 * Checks that pruning drops entries whose cloze id is gone, and that a valid id without an entry,
 * here "c", does not count as a change.
 */
import { expect, test } from "vitest";
import { clozeViewKey, pruneClozePreferredViews } from "./cloze_views.ts";

test("how a cloze was shown is forgotten with the cloze", () => {
  const clozePreferredViews = { [clozeViewKey({ clozeId: 1 })]: "list", b: "line" };
  const prune = (...ids: string[]) => pruneClozePreferredViews({ clozePreferredViews, validClozeIds: new Set(ids) });
  expect(prune("1")).toEqual({ clozePreferredViews: { 1: "list" }, didChange: true });
  expect(prune("1", "b", "c")).toEqual({ clozePreferredViews, didChange: false });
});
