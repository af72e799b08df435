import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { browserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { getOpenDatabases } from "../sqlite/databases.ts";
import { refusalIn, refusedDatabases } from "../sqlite/refused_writes.ts";
import { sql } from "../sqlite/sql.ts";
import { heavyWorkerEndedEvent } from "./heavy_worker_client.ts";

const LOOK_AGAIN_MS = 1000;
/** Longer than between two keys of somebody who writes on. */
const REST_MS = 1500;

/** Called once in each window: it shows what another computer, or another copy of the application, has written to its notes. */
export function followOtherWriters(): void {
  addEventListener("keydown", () => (lastKeyAt = performance.now()), { capture: true });
  // Before somebody writes on old words.
  browserFocusEvents.gained.addListener(() => void lookForOtherWriters());
  // It may have ended because of them.
  heavyWorkerEndedEvent.addListener(() => void lookForOtherWriters());
  // What had to wait for another copy is written by now, perhaps by a new worker, which knows no old words.
  Tracker.runOnDepsChange(refusedDatabases, () => void lookForOtherWriters(), "refusedDatabases");
}

let lastLook = 0;
let lastKeyAt = Number.NEGATIVE_INFINITY;

/**
 * Until another copy of the application lets the notes go, soon after its last use. Not from the background: this one would then
 * keep them from the other.
 */
async function lookForOtherWriters(): Promise<void> {
  const look = ++lastLook;
  await untilTypingRests();
  while (look === lastLook && (await noticeOtherWriters()) && browserFocusEvents.flag.triggered) {
    await sleep(LOOK_AGAIN_MS);
    await untilTypingRests();
  }
}

/** The browser drops what is pressed in the moment in which a page is loaded anew. */
async function untilTypingRests(): Promise<void> {
  for (let rest = 0; (rest = lastKeyAt + REST_MS - performance.now()) > 0; ) await sleep(rest);
}

/**
 * Where another computer has written to notes that this thread has read, the thread begins anew, and this never resolves. Answers
 * whether another copy of the application has some of them open: nobody knows yet what it writes.
 */
export async function noticeOtherWriters(names: Iterable<string> = getOpenDatabases().keys()): Promise<boolean> {
  let areInUse = false;
  for (const name of names) {
    const db = getOpenDatabases().get(name)?.db;
    // During an import nobody else can write.
    if (!db || db.isInTransaction) continue;
    await db.query(sql`SELECT 1`).catch((error: Error) => {
      areInUse ||= refusalIn(error.message) === "inUse";
    });
  }
  return areInUse;
}
