import { unsavedTexts } from "#client/editor/line/unsaved_texts.ts";
import { hasUnwrittenText } from "#client/editor/line/zib_text_cache.ts";
import { hasUnwrittenEdits } from "#client/editor/outline/notes/write_queue.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { ipcClose, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { hasDatabaseError } from "#client/storage/jobs/database_error.ts";
import { refusedDatabases } from "#client/storage/sqlite/refused_writes.ts";
import {
  areChangesWaitingLong,
  hasUnstoredChanges,
  keepWaitingChanges,
  lastHandOverAt,
} from "#client/storage/worker/window_hand_over.ts";
import { hasHeldKeys } from "#client/ui/focus/held_keys.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { leaveKeysToNextPage } from "./keys_for_next_page.ts";
import { isReadyToReload, keepEverything, storeEverything } from "./put_away.ts";

/** A write that never ends would hold the window for ever. */
const LONGEST_STORE_MS = 15_000;
/** An application that was told to end waits so long for edits. Systems end what takes much longer. */
const LONGEST_EDITS_MS = 60_000;
const TELL_AGAIN_MS = 1000;
/** While changes wait long for the disk. */
const KEEP_AGAIN_MS = 5000;

let mayLeave = false;
let isStoring = false;

/** A window that is closed while words are on their way to the disk stays until they are there, and then closes itself. */
export function stayUntilStored(): void {
  addEventListener("beforeunload", (event) => {
    if (mayGo()) return leaveKeysToNextPage();
    event.preventDefault();
    void storeAndClose();
  });
  // Who answers the browser's question with "leave", or is not asked at all, finds them again.
  setInterval(() => areChangesWaitingLong() && void keepWaitingChanges().catch(console.error), KEEP_AGAIN_MS);
}

function mayGo(): boolean {
  // A failed store takes nothing any more: the screen that tells of it keeps what is left.
  if (mayLeave || isReadyToReload || hasDatabaseError()) return true;
  const isWriting = isBeingWritten() || hasUnstoredChanges() || hasUnsavedTexts();
  return !isWriting && !unwrittenWork.has() && unwrittenWork.questions().length === 0;
}

const isBeingWritten = () => hasHeldKeys() || hasUnwrittenText() || hasUnwrittenEdits();

async function storeAndClose(): Promise<void> {
  if (isStoring) return;
  isStoring = true;
  const stopTelling = tellOfWriting();
  if (!(await mayCloseWork(translate("Close window")))) {
    isStoring = false;
    stopTelling();
    return sendToHost("reportStaying");
  }
  let isStored: boolean;
  const lastRound = performance.now() + LONGEST_STORE_MS;
  // Somebody may type until the window is gone. A plugin may write again and again without end.
  do isStored = (await storeUnlessRefused()) && !hasUnsavedTexts();
  while (isStored && (isBeingWritten() || (hasUnstoredChanges() && performance.now() < lastRound)));
  // With a failed store the window stays, and says so.
  mayLeave = isStored || (!hasDatabaseError() && (await askToLoseChanges()));
  // Somebody may have drawn on meanwhile. The browser's folder may lie on another disk.
  if (mayLeave && (!isStored || hasUnstoredChanges() || unwrittenWork.has())) await keepEverything().catch(() => {});
  isStoring = false;
  stopTelling();
  if (!mayLeave) return sendToHost("reportStaying");
  try {
    await ipcClose();
  } catch {
    // A page in a browser stays, and goes on.
    mayLeave = false;
  }
}

/** Hundreds of pasted lines that name new notes take longer on a busy computer than the system's wish to end leaves. */
function tellOfWriting(): () => void {
  const last = performance.now() + LONGEST_EDITS_MS;
  const timer = setInterval(() => {
    if (hasUnwrittenEdits() && !hasDatabaseError() && performance.now() < last) sendToHost("reportWriting");
  }, TELL_AGAIN_MS);
  return () => clearInterval(timer);
}

/**
 * Answers false as soon as the disk takes nothing: somebody has to make room first. Also when it takes too long, unless that is a long paste
 * or import that still gets there part by part.
 */
async function storeUnlessRefused(): Promise<boolean> {
  let watch: ReturnType<typeof Tracker.autorun> | undefined;
  const isRefused = new Promise<false>((refuse) => {
    watch = Tracker.autorun(() => isDiskRefusing() && refuse(false), "storeUnlessRefused");
  });
  const isStored = Promise.race([storeEverything("close"), isRefused]);
  try {
    for (;;) {
      const startedAt = performance.now();
      const hadMore = hasMoreToHandOver();
      const answer = await orAfter(LONGEST_STORE_MS, isStored);
      if (answer !== undefined) return answer;
      // Where it has just ended, its last part is still to be stored.
      const isUnderWay = hadMore || hasMoreToHandOver();
      if (!isUnderWay || lastHandOverAt < startedAt) return false;
    }
  } finally {
    watch?.stop();
  }
}

const hasMoreToHandOver = () => hasUnwrittenEdits() || unwrittenWork.has();

/** Reactive. That of another knowledge base is no matter of this window. */
function isDiskRefusing(): boolean {
  const databases = [...getDatabaseCache().knowledgeBaseIdToDatabaseMap.values()];
  return refusedDatabases().some(([name]) => databases.some(({ databaseName }) => databaseName === name));
}

/** Asks about what would go with the page: what is under way, and lines that could not be saved. */
export const mayEndWork = async (acceptButtonLabel: string): Promise<boolean> =>
  (await mayCloseWork(acceptButtonLabel)) && mayLoseUnsavedTexts();

/** For what loads all windows anew: another one may record, and nobody there would see why it ends. */
export async function mayEndWorkEverywhere(acceptButtonLabel: string): Promise<boolean> {
  const { recordingLock } = await import("#client/audio/recording/recording_queue.ts");
  const isAskedHere = recordingLock.heldByThisTab();
  if (!(await mayEndWork(acceptButtonLabel))) return false;
  if (isAskedHere || !(await recordingLock.anyTabHoldingLock())) return true;
  const question = translate("A recording is running in another window. Do you want to end it?");
  return confirmUser(question, { acceptButtonLabel, buttonKind: "danger" });
}

/** Such as a recording, or a form that is half filled in. */
async function mayCloseWork(acceptButtonLabel: string): Promise<boolean> {
  for (const question of unwrittenWork.questions()) {
    // Enter stays: it would come too easily.
    if (!(await confirmUser(question, { acceptButtonLabel, buttonKind: "danger" }))) return false;
  }
  unwrittenWork.giveUp();
  return true;
}

const hasUnsavedTexts = () => unsavedTexts().length > 0;

async function mayLoseUnsavedTexts(): Promise<boolean> {
  if (!hasUnsavedTexts()) return true;
  return confirmUser(translate("Some of your lines could not be saved."), {
    title: translate("Leave and lose them?"),
    hint: translate("Stay and copy them first: the notice above your notes has a button for that."),
    acceptButtonLabel: translate("Leave anyway"),
    cancelButtonLabel: translate("Stay"),
    buttonKind: "danger",
  });
}

function askToLoseChanges(): Promise<boolean> {
  const isRefused = isDiskRefusing();
  if (!isRefused && hasUnsavedTexts()) return mayLoseUnsavedTexts();
  const question = isRefused
    ? translate("Your latest changes could not be saved yet, because the disk takes nothing.")
    : translate("Your latest changes could not be saved yet.");
  return confirmUser(question, {
    title: translate("Close and lose them?"),
    hint: isRefused
      ? translate("Keep this window open and make some room: they are then saved by themselves.")
      : translate("Keep this window open for a while: Kessaro goes on trying."),
    acceptButtonLabel: translate("Close anyway"),
    cancelButtonLabel: translate("Keep open"),
    buttonKind: "danger",
  });
}
