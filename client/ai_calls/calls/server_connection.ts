/*
 * Holds a call back while a backend that was reachable before is away. A wait ends by
 * reconnection, by the caller's signal or by a time limit, and it resolves in all three cases, so
 * callers must read `reconnected` or check their signal. Waits that overlap are counted in
 * `waiting`.
 */
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Env } from "#libs/shared/env.ts";
import { lastingNotices } from "../needs.ts";

const SERVER_UNREACHABLE_TOAST_ID = "server-unreachable";
const LONGEST_WAIT_MS = 300_000;
/** All calls share one notice. */
let waiting = 0;

/** Waits until the backend can be reached again. Answers nothing when there was no need to wait. */
export async function waitForServerConnection(
  signal?: AbortSignal,
): Promise<{ waitedMs: number; reconnected: boolean } | undefined> {
  if (Env.app.isAutomatedRun || signal?.aborted) return undefined;
  const { isBackendConnected, hasBackendBeenConnected } = TabSyncedSession;
  // A backend that was never connected may have no such connection at all.
  if (isBackendConnected.getNonReactive() || !hasBackendBeenConnected.getNonReactive()) return undefined;
  const start = performance.now();
  waiting++;
  const text = translate(
    "Can’t reach the Kessaro server – please check your device’s internet connection. We’ll retry when the connection returns...",
  );
  lastingNotices().show(SERVER_UNREACHABLE_TOAST_ID, text);
  const reconnected = await new Promise<boolean>((resolve) => {
    // Each way out passes through here, so no timer, listener or tracker outlives the wait.
    const end = (isConnected: boolean) => {
      connection.stop();
      clearTimeout(timer);
      signal?.removeEventListener("abort", onAbort);
      resolve(isConnected);
    };
    const onAbort = () => end(false);
    const timer = setTimeout(onAbort, LONGEST_WAIT_MS);
    signal?.addEventListener("abort", onAbort);
    // A change alone is not enough: only a change to connected ends the wait.
    const connection = Tracker.runOnDepsChange(
      () => isBackendConnected.get(),
      () => isBackendConnected.getNonReactive() && end(true),
      "waitForServerConnection",
    );
  });
  // With two waits the count goes from 2 to 1 and the notice stays; at 0 it closes.
  if (--waiting === 0) lastingNotices().close(SERVER_UNREACHABLE_TOAST_ID);
  return { waitedMs: performance.now() - start, reconnected };
}
