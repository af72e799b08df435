import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";

/** Without a key or a click. */
const PAUSE_MS = 60_000;
const LOOK_AGAIN_MS = 1000;

/**
 * Whether the account's session has ended and this window has come to a pause since. The page that asks for a new sign-in would take the
 * rest of a sentence, or a recording.
 */
export const isSignInDue = new ReactiveVar<boolean>(false, Object.is, "isSignInDue");

let lastPress = Number.NEGATIVE_INFINITY;
let lookingAgain: ReturnType<typeof setInterval> | undefined;

const isPausing = () => performance.now() - lastPress >= PAUSE_MS && unwrittenWork.questions().length === 0;

function look(): void {
  if (!isPausing()) return;
  clearInterval(lookingAgain);
  isSignInDue.set(true);
}

/** Called once. */
export function followEndOfSession(): void {
  const notePress = () => {
    lastPress = performance.now();
  };
  for (const type of ["keydown", "pointerdown"]) addEventListener(type, notePress, { capture: true, passive: true });
  const { needToReAuthenticate } = TabSyncedSession;
  const follow = () => {
    clearInterval(lookingAgain);
    if (!needToReAuthenticate.getNonReactive()) return isSignInDue.set(false);
    lookingAgain = setInterval(look, LOOK_AGAIN_MS);
    look();
  };
  Tracker.runOnDepsChangeAndImmediately(() => needToReAuthenticate.get(), follow, "followEndOfSession");
}
