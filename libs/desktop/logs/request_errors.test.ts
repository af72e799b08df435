/*
 * Fails three requests on a fake session and reads back the JSON given to console.warn, to show
 * what is kept and what is left out.
 */
import { afterEach, expect, test, vi } from "vitest";
import { FakeShell } from "#libs/shell/fake_shell.ts";
import { registerRequestErrorLogging } from "./request_errors.ts";

afterEach(() => vi.restoreAllMocks());

test("a failed request to an own service is logged without what it was about", () => {
  const logged = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { session } = new FakeShell();
  // Only the origin of this address counts, and wss is compared as https.
  registerRequestErrorLogging(session, ["https://sync.example.org/base"]);
  const failure = { id: "7", time: 5, method: "GET", kind: "websocket", error: "net::ERR_FAILED" };
  session.failRequest({ ...failure, url: "wss://sync.example.org/sync/room?secret=1" });
  // Another port is another origin, so three failures leave two records.
  session.failRequest({ ...failure, url: "https://sync.example.org:444/sync/room" });
  // Text that is no network error code becomes "unknown", and a path outside /sync/ gives the kind
  // "remote".
  session.failRequest({ ...failure, url: "https://sync.example.org/private/path", error: "the user's notes" });
  const record = { requestId: "7", time: 5, origin: "wss://sync.example.org", kind: "sync", method: "GET" };
  expect(logged.mock.calls.map(([, json]) => JSON.parse(json))).toEqual([
    { ...record, resourceType: "websocket", error: "net::ERR_FAILED" },
    { ...record, origin: "https://sync.example.org", kind: "remote", resourceType: "websocket", error: "unknown" },
  ]);
});
