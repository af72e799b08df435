import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { NOTES_IN_USE } from "#libs/shared/sqlite_wire.ts";
import type { SqlClient } from "../local_store/sql_client.ts";
import { TabSyncedReactiveVar } from "../worker/tab_synced_reactive_var.ts";

/**
 * Full: there is no room left. Unwritable: the disk was taken away, is protected or does not answer. In use: another copy of the
 * application has the notes.
 */
export type WriteRefusal = "full" | "unwritable" | "inUse";

const RETRY_MS = 1000;

/** By the name of the database. */
type WriteRefusals = Readonly<Record<string, WriteRefusal>>;

/**
 * Why nothing can be written to some databases at the moment, for all windows. What was edited there since is in memory only and
 * is written as soon as the disk takes it: the windows must stay open until then.
 */
const writeRefusals = new TabSyncedReactiveVar<WriteRefusals>({
  key: "writeRefusals",
  defaultValue: {},
  onlySetInHeavyWorker: true,
});

/** A window writes its own settings, and the first of them before there is a heavy worker. */
const refusalsHere = new ReactiveVar<WriteRefusals>({}, undefined, "writeRefusalsHere");

/** Reactive. Each with the reason. */
export function refusedDatabases(): [databaseName: string, WriteRefusal][] {
  return Object.entries({ ...refusalsHere.get(), ...writeRefusals.get() });
}

/** The name of its database for each write that waits for the disk. */
const waiting: string[] = [];
const refusedEvent = new EventHub<string>("diskRefused");

/** Resolves with the work, or as soon as the disk of that database refuses a write: then the work goes on by itself. */
export async function orUntilRefused(databaseName: string, work: Promise<unknown>): Promise<void> {
  let stopListening: (() => void) | undefined;
  const isRefused = new Promise<void>((resolve) => {
    if (waiting.includes(databaseName)) resolve();
    stopListening = refusedEvent.addListener((name) => name === databaseName && resolve());
  });
  await Promise.race([work, isRefused]).finally(stopListening);
}

/**
 * Repeats a write until the disk takes it: somebody has to make room first, however long that takes. The write must be one
 * that leaves nothing behind when it fails.
 */
export async function untilDiskTakesIt<T>({ name = "" }: Pick<SqlClient, "name">, write: () => Promise<T>): Promise<T> {
  let isWaiting = false;
  try {
    for (;;) {
      try {
        return await write();
      } catch (error) {
        const refusal = error instanceof Error ? refusalIn(error.message) : undefined;
        if (!refusal) throw error;
        if (!isWaiting) {
          isWaiting = true;
          waiting.push(name);
          // The error itself names the statements, and with them what somebody wrote.
          console.error("The disk refuses to be written:", refusal);
        }
        tell(name, refusal);
        refusedEvent.dispatchEvent(name);
        await sleep(RETRY_MS);
      }
    }
  } finally {
    if (isWaiting) waiting.splice(waiting.indexOf(name), 1);
    if (isWaiting && !waiting.includes(name)) tell(name, undefined);
  }
}

function tell(name: string, refusal: WriteRefusal | undefined): void {
  const { [name]: before, ...others } = refusalsHere.getNonReactive();
  if (before === refusal) return;
  const refusals = refusal ? { ...others, [name]: refusal } : others;
  refusalsHere.set(refusals);
  writeRefusals.set(refusals);
}

/** By the texts of the engine, and the codes of the system. */
export function refusalIn(message: string): WriteRefusal | undefined {
  if (/database or disk is full|ENOSPC/i.test(message)) return "full";
  if (/readonly database|disk I\/O error|unable to open database file/i.test(message)) return "unwritable";
  if (/\b(EROFS|EACCES|EIO|ENOTCONN|ESTALE): /.test(message)) return "unwritable";
  if (message.includes(NOTES_IN_USE)) return "inUse";
  return undefined;
}
