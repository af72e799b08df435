/*
 * Takes two overlapping waits through an abort and a reconnection, counting how often the shared
 * notice is shown and closed.
 */
import { expect, test, vi } from "vitest";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { provide } from "#libs/shared/service.ts";
import { lastingNotices } from "../needs.ts";
import { waitForServerConnection } from "./server_connection.ts";

test("calls that wait for the backend share one notice, which goes with the last of them", async () => {
  const [show, close] = [vi.fn(), vi.fn()];
  provide(lastingNotices, { show, close });
  const { isBackendConnected, hasBackendBeenConnected } = TabSyncedSession;
  // No connection has been made yet, so there is nothing to wait for.
  expect(await waitForServerConnection()).toBeUndefined();
  hasBackendBeenConnected.set(true);
  const controller = new AbortController();
  const [given, waited] = [waitForServerConnection(controller.signal), waitForServerConnection()];
  controller.abort();
  expect(await given).toMatchObject({ reconnected: false });
  // Both calls used one id, and the aborted one left the notice open because the other still
  // waits.
  expect([new Set(show.mock.calls.map(([id]) => id)).size, close.mock.calls.length]).toEqual([1, 0]);
  isBackendConnected.set(true);
  expect(await waited).toMatchObject({ reconnected: true });
  expect(close).toHaveBeenCalledTimes(1);
  expect(await waitForServerConnection()).toBeUndefined();
});
