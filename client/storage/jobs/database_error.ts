import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { summarizeErrorOrigin } from "#libs/shared/error_summary.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";
import { isWorker } from "../locks/storage_mode.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { troubledPage, workerLife } from "./needs.ts";

/**
 * The one fact that the local store of this window or worker has failed for good. Nothing clears it but a reload: every
 * lock is released and none is granted any more, so nothing is written on top of the damage.
 */

export interface DatabaseErrorDetails {
  /** A short text that names the road that failed. */
  source?: string;
  workerRestartSource?: string;
}

export type DatabaseErrorKind =
  "lock_stolen" | "worker_restart" | "tab_updated" | "connection_lost" | "disk_full" | "other";

export interface FirstDatabaseError {
  kind: DatabaseErrorKind;
  source?: string;
  workerRestartSource?: string;
  originName: string;
  originLocations: string;
  stack: string;
  occurredAt: number;
}

export const hasDatabaseErrorFlag = new WaitableFlag("hasDatabaseErrorFlag");
/** Told once, at the first error. */
export const databaseErrorEvent = new EventHub<void>("databaseErrorEvent");

const STACK_LIMIT = 4096;
const hasErrorForViews = new ReactiveVar(false, undefined, "hasDatabaseError");
let firstError: FirstDatabaseError | undefined;
let errorText = "";
let errorDatabaseName = "";

export function setDatabaseError(
  message: string,
  databaseName?: string,
  origin?: unknown,
  details: DatabaseErrorDetails = {},
): void {
  const isFirst = !firstError;
  if (isFirst) {
    firstError = describeFirstError(message, origin, details);
    errorText = `${message} ${timeOfDay(new Date(firstError.occurredAt))}`;
    console.error("Set database error", errorText);
  }
  if (databaseName) errorDatabaseName = databaseName;
  // Before the event: its listeners release locks, and a waiting caller would otherwise acquire them again.
  hasDatabaseErrorFlag.set(true);
  if (isFirst) {
    databaseErrorEvent.dispatchEvent();
    if (isWorker) workerLife().restartHeavyWorker(message, { restartSource: "database-error" });
  }
  if (isWorker) return;
  hasErrorForViews.set(true);
  if (!isDatabaseErrorPageSuppressed()) troubledPage().showDatabaseErrorPage();
}

export function hasDatabaseError(): boolean {
  return firstError !== undefined;
}

/** The first error's message with the time of day; empty while there is none. */
export function getDatabaseErrorText(): string {
  return errorText;
}

export function getDatabaseErrorDatabaseName(): string {
  return errorDatabaseName;
}

/** In a view component: whether the store has failed. */
export function useGetDatabaseStoreError(): boolean {
  return hasErrorForViews.useHook("useGetDatabaseStoreError");
}

function isDatabaseErrorPageSuppressed(): boolean {
  return TabSyncedSession.preventShowingDatabaseErrorPage.get();
}

export function setPreventShowingDatabaseErrorPage(prevent: boolean): void {
  TabSyncedSession.preventShowingDatabaseErrorPage.set(prevent);
  TabSyncedSession.preventShowingDatabaseErrorPage.broadcastCurrentValue();
}

/** The first error as error reports carry it. */
export function getFirstDatabaseErrorInfo() {
  return {
    firstDatabaseErrorKind: firstError?.kind ?? "unknown",
    firstDatabaseErrorSource: firstError?.source,
    firstDatabaseErrorStack: firstError?.stack,
    firstDatabaseErrorOriginName: firstError?.originName ?? "not-supplied",
    firstDatabaseErrorOriginLocations: firstError?.originLocations,
    firstDatabaseErrorWorkerRestartSource: firstError?.workerRestartSource,
    sinceFirstDatabaseErrorMs: firstError && Date.now() - firstError.occurredAt,
    databaseErrorPageSuppressed: isDatabaseErrorPageSuppressed(),
  };
}

function describeFirstError(message: unknown, origin: unknown, details: DatabaseErrorDetails): FirstDatabaseError {
  const kind = kindOfMessage(typeof message === "string" ? message : "");
  const { name, locations } = summarizeErrorOrigin(origin);
  return {
    kind,
    source: details.source,
    workerRestartSource: kind === "worker_restart" ? details.workerRestartSource : undefined,
    originName: name,
    originLocations: locations,
    stack: redactDebugText(hideFolders(new Error("First database error").stack ?? ""), STACK_LIMIT),
    occurredAt: Date.now(),
  };
}

/** The first match wins. */
function kindOfMessage(message: string): DatabaseErrorKind {
  if (message === "onDatabaseStoreLockStolen") return "lock_stolen";
  if (message.startsWith("Need to restart tab.")) return "worker_restart";
  if (message === "Another tab has updated; need to reload.") return "tab_updated";
  if (message.includes("Connection to Indexed")) return "connection_lost";
  if (message.includes("FILE_ERROR_NO_SPACE")) return "disk_full";
  return "other";
}

/** Paths in a stack begin after "(", "@" or the start of a line; the folders may name the user. */
export function hideFolders(stack: string): string {
  return stack.replace(/(^[ \t]*(?:at )?|[(@])(?:file:\/\/|[A-Za-z]:[\\/]|[\\/])[^\n]*[\\/]/gm, "$1[Filtered]/");
}

function timeOfDay(time: Date): string {
  const two = (number: number) => String(number).padStart(2, "0");
  const milliseconds = String(time.getMilliseconds()).padStart(3, "0");
  return `${time.getHours() % 12 || 12}:${two(time.getMinutes())}:${two(time.getSeconds())}.${milliseconds}`;
}
