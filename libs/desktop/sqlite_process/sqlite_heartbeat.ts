/*
 * Watches one server process by a chain of timed beats, each of which first checks the count of
 * failed pings, then the process, and then asks the health endpoint. Backup stages arrive
 * meanwhile as messages of the same child and are kept for the report on a silent server. Both
 * ways of failing stop the chain and the listener before the caller is told.
 */
import type { ChildProcess } from "node:child_process";
import { parseBackupStage, type SqliteBackupStage, type SqliteServerFailure } from "#libs/shared/sqlite_wire.ts";
import type { ReportContext } from "../logs/error_reports.ts";

export type ReportError = (error: unknown, context?: ReportContext) => string;

const MAX_UNRESOLVED_BEATS_COUNT = 300;
const MAX_REPORTED_DURATION_MS = 86_400_000;

/**
 * Asks the server every second whether it lives, and calls `onFail` once when it has died or has left too many questions
 * open since it was started. Long SQL delays its answers, so a few are nothing. Answers a function that ends it.
 */
export function startHeartbeat(
  child: ChildProcess,
  port: number,
  onFail: (reason: Exclude<SqliteServerFailure, "error">) => void,
  reportError?: ReportError,
): () => void {
  const backup = watchBackupStages(child);
  let failedPingCount = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;

  const stop = () => {
    // Clearing the timer cannot recall a ping that is under way; the flag keeps that beat from
    // planning another one.
    isStopped = true;
    clearTimeout(timer);
    backup.dispose();
  };
  const beat = async () => {
    // A successful ping does not lower the count. It is checked before the next ping, so 300
    // failures are still tolerated and the 301st ends the heartbeat.
    if (failedPingCount > MAX_UNRESOLVED_BEATS_COUNT) {
      console.error("Heartbeat stopped due to a lot of unresolved pings");
      const context = { ...backup.describe(failedPingCount), withoutScope: true };
      console.log(
        "SQLite heartbeat diagnostic event",
        reportError?.(new Error("SQLite server heartbeat stopped"), context),
      );
      stop();
      return onFail("maxHeartbeatAttempts");
    }
    if (!isRunning(child)) {
      console.warn("Heartbeat ping stopped due to process is died");
      stop();
      return onFail("processDied");
    }
    try {
      await ping(port);
    } catch (error) {
      failedPingCount++;
      console.warn("Ping failed with error:", (error as Error).message);
    }
    // Planned after the ping has settled, so pings never overlap. A ping that times out takes a
    // second itself, which makes such beats about two seconds apart.
    if (!isStopped) timer = setTimeout(beat, 1000);
  };
  void beat();
  return stop;
}

async function ping(port: number): Promise<void> {
  const response = await fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(1000) });
  if (response.status !== 200 || (await response.text()) !== "ok") throw new Error("Health endpoint wrong response");
}

function isRunning(child: ChildProcess): boolean {
  return child.pid !== undefined && child.exitCode === null && child.signalCode === null;
}

/** A server often falls silent while it makes a backup, so the report tells how far that was. */
function watchBackupStages(child: ChildProcess) {
  let current: { stage: SqliteBackupStage; startedAt: number; backupStartedAt: number } | undefined;
  const onMessage = (message: unknown) => {
    const stage = parseBackupStage(message);
    if (!stage) return;
    const startedAt = Date.now();
    // When the first stage heard is a later one, the backup counts from there. With
    // "prepare-directory" at 0 s and "copy-database" at 5 s, a report at 60 s tells 60,000 ms for
    // the backup and 55,000 ms for the stage.
    const isNewBackup = !current || stage === "prepare-directory";
    const backupStartedAt = isNewBackup ? startedAt : current!.backupStartedAt;
    current = stage === "finished" ? undefined : { stage, startedAt, backupStartedAt };
  };
  child.on("message", onMessage);
  const since = (time: number | undefined) =>
    time === undefined ? 0 : Math.min(Math.max(Date.now() - time, 0), MAX_REPORTED_DURATION_MS);
  return {
    dispose: () => void child.off("message", onMessage),
    describe: (failedPingCount: number) => ({
      tags: { sqliteBackupLastObservedStage: current?.stage ?? "none" },
      extra: {
        failedPingCount,
        backupObservedElapsedMs: since(current?.backupStartedAt),
        backupStageObservedAgeMs: since(current?.startedAt),
      },
    }),
  };
}
