/*
 * A loader that fails once and then succeeds shows that concurrent callers share a run and that a
 * failure alone makes the memo load again.
 */
import { expect, test, vi } from "vitest";
import { memoizeAsyncOnce } from "./memoize_async_once.ts";

test("callers share one run; after a failure the next call tries again", async () => {
  const load = vi.fn().mockRejectedValueOnce(new Error("offline")).mockResolvedValue("loaded");
  const once = memoizeAsyncOnce<string>(load);
  const results = await Promise.allSettled([once(), once()]);
  expect(results.map((result) => result.status)).toEqual(["rejected", "rejected"]);
  expect(await Promise.all([once(), once()])).toEqual(["loaded", "loaded"]);
  expect(await once()).toBe("loaded");
  // Five calls make two runs: the first pair shares the failure, the later three share the
  // success.
  expect(load).toHaveBeenCalledTimes(2);
});
