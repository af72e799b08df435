import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { hasDatabaseErrorFlag } from "#client/storage/jobs/database_error.ts";
import { keepUnstoredChanges, waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { hasHeldKeys } from "#client/ui/focus/held_keys.ts";

/** A write that was under way when the store failed may never end. */
const LONGEST_WRITE_MS = 2000;

/** True once nothing more can be done for what was written in this page. */
export let isReadyToReload = false;

/** Before a reload. Forced, it does not wait for the database. It never fails: whoever reloads has no other way on. */
export async function putAwayChanges(reason: string, force = false): Promise<void> {
  if (!force) await storeEverything(reason);
  // Words that are typed from now on would come too late.
  await import("./keys_for_next_page.ts").then((keys) => keys.leaveKeysToNextPage({ isCertain: true })).catch(() => {});
  await keepEverything().catch((error) => console.error("The latest changes could not be kept", error));
  isReadyToReload = true;
}

/** Answers whether everything is in the database now: false when the store has failed. A full disk keeps it waiting. */
export function storeEverything(reason: string): Promise<boolean> {
  const isStored = writeWhatIsOnScreen()
    .then(() => waitUntilChangesAreStored(reason))
    .then(() => true);
  const hasFailed = hasDatabaseErrorFlag.waitUntilTrue().then(() => false);
  return Promise.race([hasFailed, isStored]).catch(() => false);
}

/** Has the browser keep what the database has not got, until the next page. Fails when it has no room either. */
export async function keepEverything(): Promise<void> {
  await orAfter(LONGEST_WRITE_MS, writeWhatIsOnScreen()).catch(() => {});
  await keepUnstoredChanges();
}

/** Words and edits are shown before they are written, and keys may wait for a document that is still on its way. */
async function writeWhatIsOnScreen(): Promise<void> {
  while (hasHeldKeys()) await sleep(20);
  const { flushAllTextCaches } = await import("#client/editor/line/zib_text_cache.ts");
  const { whenEditsAreWritten } = await import("#client/editor/outline/notes/write_queue.ts");
  // One text that cannot be written must not take the edits along, nor these what features have on screen.
  await flushAllTextCaches()
    .finally(whenEditsAreWritten)
    .finally(() => unwrittenWork.write())
    // A command that was just being typed is text now.
    .finally(flushAllTextCaches);
}
