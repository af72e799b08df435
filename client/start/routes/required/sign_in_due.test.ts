/*
 * Plays an ended session with fake timers and key presses, and checks when `isSignInDue` turns
 * true. `addEventListener` has to be replaced before `followEndOfSession` runs, as `press` calls
 * the listener caught there.
 */
import { afterEach, expect, test, vi } from "vitest";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { followEndOfSession, isSignInDue } from "./sign_in_due.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the page that asks for a new sign-in waits for whoever writes or records", () => {
  vi.useFakeTimers();
  const listeners = new Map<string, () => void>();
  vi.stubGlobal("addEventListener", (type: string, listener: () => void) => listeners.set(type, listener));
  const press = () => listeners.get("keydown")!();
  const endSession = (isOver: boolean) => {
    TabSyncedSession.needToReAuthenticate.set(isOver);
    Tracker.flush();
    return isSignInDue.getNonReactive();
  };
  const dueAfter = (seconds: number) => {
    vi.advanceTimersByTime(1000 * seconds);
    return isSignInDue.getNonReactive();
  };
  followEndOfSession();
  // No key was pressed yet, so it is due at once; a later press does not take it back.
  expect(endSession(true)).toBe(true);
  press();
  expect(dueAfter(1)).toBe(true);
  expect(endSession(false)).toBe(false);
  // The last press was one second ago, and 51 are still fewer than the 60 of a pause.
  expect(endSession(true)).toBe(false);
  expect(dueAfter(50)).toBe(false);
  press();
  const stopRecording = unwrittenWork.add({ has: () => false, write: async () => {}, question: () => "Stop it?" });
  expect(dueAfter(120)).toBe(false);
  stopRecording();
  // After the recording the pause is long over, and the look repeated each second notices it.
  expect(dueAfter(2)).toBe(true);
});
