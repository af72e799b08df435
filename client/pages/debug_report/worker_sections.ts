/*
 * Collects the parts of a debug report that concern storage and the heavy worker, each as lines of
 * text that may hold nested lists. The worker is looked at from both ends: heavyWorkerState
 * formats what the link to it has recorded, while heavyWorkerReport has to be answered by the
 * worker itself. So the link's record can still tell something when the worker is silent.
 */
import { type DebugLines, orTimeout, TIMEOUT } from "#client/diagnostics/debug_report/report_format.ts";
import { getDatabaseErrorText, hasDatabaseError } from "#client/storage/jobs/database_error.ts";
import { clientId } from "#client/storage/locks/client_id.ts";
import { getNumOngoingWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { sqliteDebugInfo } from "#client/storage/sqlite/debug_info.ts";
import { getSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { getHeavyWorker } from "#client/storage/worker/heavy_worker_client.ts";
import type { LinkerDebugInfo, LoggedCommand } from "#client/storage/worker/link/gigalink.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { hasUnstoredChanges } from "#client/storage/worker/window_hand_over.ts";

const readHeavyWorkerReport = registerHeavyFunction<[], string>("copyDebugInfo", { atOnce: true });

export async function databases(): Promise<DebugLines> {
  const { type } = getSqliteServerState() ?? {};
  // The wait is limited, so a server that does not answer costs one line, and the connection state
  // and the error still appear.
  const lines = await orTimeout(sqliteDebugInfo());
  return [
    `Electron SQLite connection state: ${type ?? "unknown"}`,
    `DB Error: ${hasDatabaseError()} ${getDatabaseErrorText()}`,
    "",
    ...(lines === TIMEOUT ? ["SQLite server: timeout"] : lines),
  ];
}

export function writes(): DebugLines {
  return [
    `ClientId: ${clientId}`,
    `Active Writes: ${getNumOngoingWriteGuarantees()}`,
    `Has changes that are not stored: ${hasUnstoredChanges()}`,
    `Saving to DB: ${TabSyncedSession.savingToDatabase.getNonReactive()}`,
  ];
}

/** Locks that windows and workers share. Their names stand on lines of their own: behind a colon they would be taken for secrets. */
export async function browserLocks(): Promise<DebugLines> {
  // Where the browser has no lock manager, the query gives undefined, and both lists stay empty.
  const { held = [], pending = [] } = (await navigator.locks?.query()) ?? {};
  const describe = (locks: LockInfo[]) => locks.map(({ name, mode, clientId }) => `${name} ${mode} ${clientId}`);
  return ["Held", describe(held), "Pending", describe(pending)];
}

export async function heavyWorkerState(): Promise<DebugLines> {
  return describeLink((await getHeavyWorker()).link.debugInfo());
}

/** What the worker says itself. One that hangs says nothing. */
export const heavyWorkerReport = () => readHeavyWorkerReport();

/**
 * A heading stays when its list is empty, as "Last 0 errors:", but the empty list itself is
 * dropped at the end; strings pass that filter whatever they hold.
 */
function describeLink(info: LinkerDebugInfo): DebugLines {
  // Taken once, so that all ages in the section are measured against the same moment.
  const now = Date.now();
  const ago = (time: number) => Math.round((now - time) / 1000);
  const entries = (list: LinkerDebugInfo["lastLogs"]) =>
    list.map(({ msg, happenedAt }) => `${msg} ${ago(happenedAt)} seconds ago`);
  const commands = (list: LoggedCommand[]) => list.map((command) => describeCommand(command, now));
  return [
    `Last worker heartbeat: ${(now - info.lastHeartbeatAt) / 1000}s`,
    `Missed heartbeat counter: ${info.missedHeartbeatCounter}`,
    `Generation: ${info.generation}`,
    `Linker: ${info.linkerName}`,
    `Last ${info.lastErrors.length} errors:`,
    entries(info.lastErrors),
    `Last ${info.lastLogs.length} logs:`,
    entries(info.lastLogs),
    "Running commands:",
    commands(info.runningCommands),
    `Last ${info.lastFailedCommands.length} failed commands:`,
    commands(info.lastFailedCommands),
    `Last ${info.lastFinishedCommands.length} finished commands:`,
    commands(info.lastFinishedCommands),
  ].filter((part) => typeof part === "string" || part.length > 0);
}

/** Without arguments: they may hold what the user has written. */
function describeCommand({ command, number, startedAt, finishedAt = 0, error }: LoggedCommand, now: number): string {
  // A command without finishedAt is still running and is measured up to now. Started at 5000 with
  // now at 12000, it gives run=7s; finished at 6500, it gives run=1.5s, with started_ago=7s in
  // both cases.
  const seconds = ((finishedAt || now) - startedAt) / 1000;
  const failure = error ? ` ${JSON.stringify(error)}` : "";
  return `run=${seconds}s started_ago=${Math.round((now - startedAt) / 1000)}s ${command}#${number}${failure}`;
}
