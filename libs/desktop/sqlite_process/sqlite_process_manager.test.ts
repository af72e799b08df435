/*
 * Runs the manager against real child processes, whose script is written into a temporary folder
 * for each test. The fake server turns the tags request into an error toast, which lets the tests
 * see the arguments, the token and the tags from outside. Each state the manager passes through is
 * collected for comparison.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SQLiteProcessState } from "#libs/shared/sqlite_wire.ts";
import { SqliteProcessManager } from "./sqlite_process_manager.ts";

/** Speaks the server's part of the conversation. It repeats the tags that it gets as texts for the user. */
const fakeServer = `
  import { createServer } from "node:http";
  import { text } from "node:stream/consumers";
  const server = createServer(async (request, response) => {
    const body = await text(request);
    if (request.url === "/health") return response.end("ok");
    const message = process.argv.slice(2) + " " + request.headers.authorization + " " + body;
    process.send(JSON.stringify({ type: "error-toast", message }));
    response.end();
  });
  server.listen(0, "127.0.0.1", () => process.send("port-" + server.address().port));
  process.on("disconnect", () => process.exit());
`;

let folder: string;
let manager: SqliteProcessManager;
let states: SQLiteProcessState[];
let toasts: string[];

function startManager(program: string): void {
  writeFileSync(path.join(folder, "server.mjs"), program);
  manager = new SqliteProcessManager({
    program: path.join(folder, "server.mjs"),
    homeFolder: "/home/somebody",
    desktopSessionId: "session",
    appVersion: "1.2.3",
    allowDiagnosticErrorToasts: false,
    onError: (message) => void toasts.push(message),
  });
  // The manager's loop awaits before it handles its first command, so a subscription made right
  // after construction still sees "starting".
  manager.state.subscribe((state) => void states.push(state));
}

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-manager-"));
  states = [];
  toasts = [];
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(async () => {
  manager.handleExit();
  // The script's folder is removed after the manager has ended its server. A test that has ended
  // it already gets here too: the second exit command is ignored.
  await manager.state.when(({ type }) => type === "exited");
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

const nextStarted = async () => {
  await manager.state.when(({ type }) => type === "started");
  return manager.state.get() as Extract<SQLiteProcessState, { type: "started" }>;
};

test("a server that was killed is started anew, with the same token and the tags of the signed-in user", async () => {
  startManager(fakeServer);
  // No server runs yet, so this call just keeps the tags; they are sent once the server has
  // started.
  manager.setErrorReportTags({ userId: "u1" });
  const first = await nextStarted();
  const greeting = `/home/somebody,session,1.2.3,false Basic ${first.authToken} {"userId":"u1"}`;
  await expect.poll(() => toasts).toEqual([greeting]);

  process.kill(first.pid, "SIGKILL");
  // Until the next beat notices the death, the state is still "started". Without this wait,
  // `nextStarted` would answer with the first server again.
  await manager.state.when(({ type }) => type === "pause");
  const second = await nextStarted();
  expect(second.pid).not.toBe(first.pid);
  expect(states.map((state) => (state.type === "pause" ? state.after : state.type))).toEqual([
    "starting",
    "started",
    "processDied",
    "idle",
    "starting",
    "started",
  ]);
  // The greeting contains the first server's token, so getting it twice shows that the second
  // server was given the same one.
  await expect.poll(() => toasts).toEqual([greeting, greeting]);
});

test("a server that ends while it starts is given a second and another try, until the application ends", async () => {
  startManager("process.exit(3)");
  await manager.state.when(({ type }) => type === "pause");
  expect(manager.stateRecord()).toEqual({
    type: "pause",
    after: "error",
    details: "The server ended before it told its port (3)",
    managerId: manager.managerId,
  });
  manager.handleExit();
  await manager.state.when(({ type }) => type === "exited");
  // The exit command was queued during the pause of one second, ahead of the start that the pause
  // queues at its end. Waiting longer than that pause would reveal a server started after the
  // exit.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(states.at(-1)).toEqual({ type: "exited" });
});
