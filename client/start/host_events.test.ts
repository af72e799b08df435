/*
 * Checks that the page asks for the server's state itself, so that one which missed the first
 * announcement still gets it.
 */
import { expect, test, vi } from "vitest";
import { getSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { ONE_WAY_CHANNEL } from "#libs/shared/ipc_channels.ts";
import { followSqliteServer } from "./host_events.ts";

vi.mock("#client/window/routes/page_router.ts", () => ({ router: {} }));

test("a page learns where the notes are served, also when that was told to the page before it", () => {
  const started = { type: "started", port: 1, authToken: "" };
  // The stub answers only a request, through the first listener, so asking before listening would
  // leave the state unset.
  const listeners: ((state: object) => void)[] = [];
  vi.stubGlobal("kessaroShell", {
    on: (_channel: string, listener: (state: object) => void) => listeners.push(listener),
    send(channel: string) {
      if (channel === ONE_WAY_CHANNEL.requestSqliteServerState) listeners[0]?.(started);
    },
  });
  followSqliteServer();
  expect(getSqliteServerState()).toEqual(started);
});
