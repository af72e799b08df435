/*
 * Checks the growth, the cap and the reset of the wait through the reported seconds, cutting each
 * pause short so that no real time passes.
 */
import { expect, test } from "vitest";
import { SyncBackoff } from "./sync_backoff.ts";

test("each failure in a row doubles the wait, up to five minutes, and a success begins anew", async () => {
  const backoff = new SyncBackoff();
  const nextWait = async () => {
    let seconds: number | undefined;
    const waiting = backoff.wait((waitSeconds) => {
      seconds = waitSeconds;
    });
    backoff.stopWaiting();
    await waiting;
    return seconds;
  };
  for (const shortest of [2, 4, 8, 16, 32, 64, 128, 256, 300]) {
    const seconds = await nextWait();
    expect(seconds).toBeGreaterThanOrEqual(shortest);
    // The random part adds up to half: 8 becomes 8 to 12, while 256 is cut at 300.
    expect(seconds).toBeLessThanOrEqual(Math.min(300, 1.5 * shortest));
  }
  backoff.succeeded();
  expect(await nextWait()).toBeLessThanOrEqual(3);
});
