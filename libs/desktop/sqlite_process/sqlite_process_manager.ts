import type { ChildProcess } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { nanoid } from "nanoid";
import type {
  ErrorReportTags,
  SQLiteProcessState,
  SqliteServerFailure,
  SqliteServerStateRecord,
} from "#libs/shared/sqlite_wire.ts";
import { State } from "#libs/shared/state.ts";
import { backoff, type ServerOptions, startServerProcess } from "./server_process.ts";
import { type ReportError, startHeartbeat } from "./sqlite_heartbeat.ts";

type Command = { type: "start" } | { type: "exit" } | { type: "pause"; after: SqliteServerFailure; details?: string };

interface RunningServer {
  child: ChildProcess;
  port: number;
  stopHeartbeat(): void;
}

const TAG_RETRIES = 10;

/** Keeps one SQLite server running, from the manager's construction until `handleExit`. */
export class SqliteProcessManager {
  readonly managerId = nanoid();
  readonly state = new State<SQLiteProcessState>({ type: "idle" });

  /** The same for every server of this run. It may appear in no log, no report and no file. */
  private readonly authToken = nanoid();
  private readonly commandsQueue = new State<readonly Command[]>([]);
  private server?: RunningServer;
  private tags?: ErrorReportTags;

  constructor(private readonly options: ServerOptions & { reportError?: ReportError }) {
    this.queue({ type: "start" });
    void this.startSpawnLoop();
  }

  /** What windows are told. */
  stateRecord(): SqliteServerStateRecord {
    return { ...this.state.get(), managerId: this.managerId };
  }

  /** This server and every later one put the tags on their error reports. */
  setErrorReportTags(tags: ErrorReportTags): void {
    this.tags = tags;
    void this.sendErrorReportTags();
  }

  /** Ends the server for good, after a start that is under way. */
  handleExit(): void {
    this.queue({ type: "exit" });
  }

  private queue(command: Command): void {
    this.commandsQueue.modify((commands) => [...commands, command]);
  }

  /** One command after the other, so that starts, pauses and the end never overlap. */
  private async startSpawnLoop(): Promise<never> {
    for (;;) {
      await this.commandsQueue.when((commands) => commands.length > 0);
      const [command, ...rest] = this.commandsQueue.get();
      this.commandsQueue.set(rest);
      try {
        await this.handleCommand(command);
      } catch (error) {
        console.error("Failed to handle SQLite server command", command.type, error);
        this.options.reportError?.(error);
      }
    }
  }

  private async handleCommand(command: Command): Promise<void> {
    if (this.state.get().type === "exited") return console.warn("The SQLite server has ended, ignored:", command.type);
    if (command.type === "start") return this.start();
    if (command.type === "exit") {
      this.stopServer("SIGTERM");
      return this.state.set({ type: "exited" });
    }
    // One that no longer answers cannot be asked to end.
    this.stopServer("SIGKILL");
    this.state.set(command);
    // The wait is part of the command: a timer beside the queue could start a server after the end.
    await sleep(1000);
    this.state.set({ type: "idle" });
    this.queue({ type: "start" });
  }

  private async start(): Promise<void> {
    if (this.state.get().type !== "idle") return console.error("Failed to start server, can start only from idle");
    this.state.set({ type: "starting" });
    const started = await startServerProcess(this.options, this.authToken).catch((error: Error) => error);
    if (started instanceof Error) return this.queue({ type: "pause", after: "error", details: started.message });
    const { child, port } = started;
    const onFail = (after: SqliteServerFailure) => {
      if (this.server?.child === child) this.queue({ type: "pause", after });
    };
    this.server = { child, port, stopHeartbeat: startHeartbeat(child, port, onFail, this.options.reportError) };
    void this.sendErrorReportTags();
    this.state.set({ type: "started", port, authToken: this.authToken, pid: child.pid! });
  }

  private stopServer(signal: NodeJS.Signals): void {
    this.server?.stopHeartbeat();
    this.server?.child.kill(signal);
    this.server = undefined;
  }

  /** Beside the queue, since its retries may take long. Ends when the server or the tags have changed. */
  private async sendErrorReportTags(): Promise<void> {
    const { server, tags } = this;
    if (!server || !tags) return;
    for (let retry = 1; server === this.server && tags === this.tags; retry++) {
      try {
        const response = await fetch(`http://127.0.0.1:${server.port}/sentry-tags`, {
          method: "POST",
          headers: { Authorization: `Basic ${this.authToken}`, "Content-Type": "application/json" },
          body: JSON.stringify(tags),
          signal: AbortSignal.timeout(1000),
        });
        if (response.ok) return;
        throw new Error(`Status ${response.status}`);
      } catch (error) {
        console.warn("Failed to set sentry tags:", (error as Error).message);
        if (retry > TAG_RETRIES) return;
        await sleep(backoff(retry));
      }
    }
  }
}
