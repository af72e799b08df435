import { createServer } from "node:http";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { backUpAfterClosing } from "./backup.ts";
import { DatabaseCommands } from "./database_commands.ts";
import { type ClosedDatabase, SQLiteDatabaseDirectory } from "./database_directory.ts";
import { ErrorReports } from "./error_reports.ts";
import { listenOnFreePort } from "./free_port.ts";
import { reportPort } from "./parent_process.ts";
import { acceptQuerySockets } from "./query_sockets.ts";
import { createServerApp } from "./server_app.ts";
import { reportStalls } from "./stall_detector.ts";

// Notes and their backups are for their owner alone. Files and folders that exist stay as they are.
process.umask(0o077);

const [homeFolder, sessionId, appVersion, allowDiagnosticErrorToasts] = process.argv.slice(2);
const authToken = process.env.AUTH_TOKEN;
if (!authToken) throw new Error("No auth token was supplied");
if (!homeFolder) throw new Error("No home folder was supplied");

// The main process may be gone while this one still has something to say.
for (const output of [process.stdout, process.stderr]) output.on("error", () => {});

const reports = new ErrorReports(appVersion);
reports.setTag("sessionId", sessionId);

const databases = new SQLiteDatabaseDirectory(path.join(homeFolder, launchFacts.databasesFolder));

const LOOK_FOR_UNUSED_MS = 10_000;

let isStopping = false;

/** Waits for nothing, since it may run while the process exits. */
function gracefulShutdown(reason: string): void {
  if (isStopping) return;
  isStopping = true;
  console.log("[SQLite server] Starting shutdown:", reason);
  const closed = databases.closeAll();
  console.log("[SQLite server] All dbs are closed");
  // Leaves time for the answers that are under way.
  const answers = sleep(1000);
  void backUp(closed).then(() => answers.then(() => process.exit()));
}

/** What was written today. Nobody waits for it any more. */
async function backUp(closed: readonly ClosedDatabase[]): Promise<void> {
  for (const database of closed) {
    await backUpAfterClosing(database).catch((error) => console.error("The last backup has failed", database, error));
  }
}
process.on("disconnect", () => gracefulShutdown("disconnected from parent"));
process.on("exit", () => gracefulShutdown("exit"));
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => gracefulShutdown(signal));
// The parent may have gone while this program was loading, when nobody listened yet.
if (process.connected === false) gracefulShutdown("disconnected from parent");

const commands = new DatabaseCommands(databases);
setInterval(() => commands.closeUnused(), LOOK_FOR_UNUSED_MS);
const { app, answerQueries } = createServerApp({
  authToken,
  databases,
  commands,
  reports,
  showDiagnosticErrors: allowDiagnosticErrorToasts === "true",
});
const server = createServer(app);
acceptQuerySockets(server, { authToken, databases, answerQueries });
server.keepAliveTimeout = 60_000;
server.headersTimeout = 65_000;

const port = await listenOnFreePort(server);
if (port === undefined) {
  console.error("Failed to find port for server");
  process.exit(1);
}
console.log("[SQLite server] Listening on port", port);
if (!isStopping) reportPort(port);
// A thread of its own is too much for a log that nobody reads.
if (launchFacts.errorReportDsn) reportStalls((error) => reports.capture(error));
