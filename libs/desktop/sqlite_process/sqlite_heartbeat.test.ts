/*
 * Drives the heartbeat with a fake child, a stubbed fetch and fake timers, so that minutes of
 * silence pass at once. Stages are emitted as the child's messages, and the test then compares the
 * failure callback and the error report with what each row expects.
 */
import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startHeartbeat } from "./sqlite_heartbeat.ts";

const child = Object.assign(new EventEmitter(), {
  pid: 1,
  exitCode: null,
  signalCode: null,
}) as unknown as ChildProcess;
const tellStage = (stage: string) => child.emit("message", JSON.stringify({ type: "sqlite-backup-stage", stage }));

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// Pings go out at 0, 1000 … 300,000 ms, which makes 301; the beat at 301,000 ms finds the count
// above 300 and gives up. The stages are told at 0 ms, hence the 301,000.
test.each([
  [["prepare-directory", "copy-database"], "copy-database", 301_000],
  [["prepare-directory", "unheard-of"], "prepare-directory", 301_000],
  [["prepare-directory", "finished"], "none", 0],
])("a silent server is given up after 301 pings, once; backup stages %j", async (stages, stage, elapsed) => {
  const ping = vi.fn(async () => new Response("busy", { status: 503 }));
  vi.stubGlobal("fetch", ping);
  const onFail = vi.fn();
  const reportError = vi.fn();
  startHeartbeat(child, 9320, onFail, reportError);
  for (const name of stages) tellStage(name);
  await vi.advanceTimersByTimeAsync(400_000);
  expect(ping).toHaveBeenCalledTimes(301);
  expect(onFail.mock.calls).toEqual([["maxHeartbeatAttempts"]]);
  expect(reportError.mock.calls).toEqual([
    [
      new Error("SQLite server heartbeat stopped"),
      {
        withoutScope: true,
        tags: { sqliteBackupLastObservedStage: stage },
        extra: { failedPingCount: 301, backupObservedElapsedMs: elapsed, backupStageObservedAgeMs: elapsed },
      },
    ],
  ]);
  // The cases share one child, so a listener left behind would also hear the stages of the next
  // case.
  expect(child.listenerCount("message")).toBe(0);
});
