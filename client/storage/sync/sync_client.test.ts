/*
 * Drives the sync client through a fake transport whose answers the tests give by hand, to check
 * how an exchange ends. `send` stores the abort signal and a function that settles its promise,
 * both in shared variables, so a test must start an exchange before it calls `answer`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SyncClient, type SyncTransport } from "./sync_client.ts";
import type { SyncCallBody, SyncResponse } from "./sync_protocol.ts";

/**
 * Each `send` overwrites this, so with two exchanges open it reaches only the later one.
 */
let answer: (response: SyncResponse | Error) => void;
let signal: AbortSignal;
const transport: SyncTransport = {
  isConnected: true,
  send: (_body, given) => {
    signal = given;
    return new Promise((resolve, reject) => {
      answer = (response) => (response instanceof Error ? reject(response) : resolve(response));
    });
  },
};
const body = (collectionName: string) => ({ syncRequestId: "1", collectionName }) as SyncCallBody;

// `Date` is left out because the first test moves the clock separately from the timers.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// The limit is 60,000 ms: an error at 59,999 stays an error, at 60,000 it turns into a timeout.
// Throttling is exempt and keeps its status even at 70,000.
test.each<[string, number, SyncResponse | Error | undefined, SyncResponse]>([
  ["an error in time", 59_999, new Error("no"), { status: "error", error: "no" }],
  ["an error after a sleep of the computer", 60_000, new Error("no"), timeout({ error: "no" })],
  [
    "throttling, however late",
    70_000,
    { status: "error", error: "Throttled." },
    { status: "error", error: "Throttled." },
  ],
  ["no answer", 60_000, undefined, timeout()],
])("an exchange ends with %s", async (_, afterMs, response, expected) => {
  const now = vi.spyOn(Date, "now").mockReturnValue(0);
  const ended = new SyncClient(transport).exchange("a", body("notes"));
  if (response) {
    // The clock goes on while no timer runs.
    now.mockReturnValue(afterMs);
    answer(response);
  } else await vi.advanceTimersByTimeAsync(afterMs);
  expect(await ended).toEqual(expected);
  // The signal is aborted after every ending, even when the transport has already answered.
  expect(signal.aborted).toBe(true);
});

test("each collection has one exchange at a time, and a lost connection ends them all", async () => {
  const client = new SyncClient(transport);
  const ended = [client.exchange("a", body("notes")), client.exchange("a", body("cards"))];
  expect(() => client.exchange("a", body("notes"))).toThrow("Already sending a sync");
  client.connectionWasLost();
  for (const response of await Promise.all(ended)) expect(response).toEqual(timeout({ disconnected: true }));
  // What comes late belongs to nobody.
  answer({ status: "error", error: "late" });
  // Starting the same collection again without an error shows that the lost connection has freed
  // its place.
  const next = client.exchange("a", body("notes"));
  client.cancelAllCurrentSyncOnReFocus();
  expect(await next).toEqual({ status: "canceledOnReFocus" });
});

function timeout(details: object = {}): SyncResponse {
  return { status: "timeout", disconnected: false, ...details };
}
