/*
 * Blocks the main thread on purpose and checks that the stall report names the blocking function
 * and this file.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { parseStackFrames } from "#libs/shared/stack_frames.ts";
import { reportStalls } from "./stall_detector.ts";

test("a process that comes to nothing else tells where it stood", async () => {
  const reported: Error[] = [];
  reportStalls((error) => reported.push(error), 1);
  function standStill() {
    const end = Date.now() + 3000;
    while (Date.now() < end);
  }
  // The watching thread may start late.
  while (reported.length === 0) {
    await sleep(100);
    standStill();
    // The report comes as a message, which can be delivered only once the event loop runs again.
    await sleep(100);
  }
  expect(reported[0].stack).toContain("at standStill (");
  expect(parseStackFrames(reported[0].stack)?.[0].fileName).toBe("stall_detector.test.ts");
});
