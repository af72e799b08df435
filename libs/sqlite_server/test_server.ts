import { type ChildProcess, fork } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { WebSocket } from "ws";
import {
  type CommandReply,
  type ITransactionOpts,
  PORT_PREFIX,
  PORT_RECEIVED,
  type QueryBatch,
  type QueryReply,
  type SqlRow,
  type SqlValue,
} from "#libs/shared/sqlite_wire.ts";

// Browsers have it; what a page does with the server is tested in Node.
globalThis.WebSocket ??= WebSocket as unknown as typeof globalThis.WebSocket;

/** Built before the first test. */
const program = path.resolve(import.meta.dirname, "../../dist/sqlite_server/main.js");

/** A real SQLite server for tests in Node, in a process of its own and with a home folder that is removed at the end. */
export class TestServer {
  /** One of its own: servers of other tests may listen on the next port. */
  readonly authToken = randomUUID();
  port = 0;
  /** What the server told its parent besides its port. */
  readonly messages: string[] = [];
  private process?: ChildProcess;

  private constructor(readonly homeFolder: string) {}

  /** Stop it in `afterAll`. */
  static async start(): Promise<TestServer> {
    const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-sqlite-server-"));
    const server = new TestServer(path.join(folder, "home"));
    await server.restart();
    return server;
  }

  async restart(): Promise<void> {
    await this.kill();
    const child = this.spawn();
    this.port = await new Promise((resolve, reject) => {
      child.on("exit", (code) =>
        reject(new Error(`The SQLite server ended with code ${code} (KESSARO_TEST_LOG=1 shows why)`)),
      );
      child.on("message", (message: string) => {
        if (!message.startsWith(PORT_PREFIX)) return this.messages.push(message);
        child.send(PORT_RECEIVED);
        resolve(Number(message.slice(PORT_PREFIX.length)));
      });
    });
  }

  private spawn(): ChildProcess {
    const output = process.env.KESSARO_TEST_LOG ? "inherit" : "ignore";
    this.process = fork(program, [this.homeFolder, "test-session", "0.0.0", "true"], {
      env: { ...process.env, AUTH_TOKEN: this.authToken },
      stdio: ["ignore", output, output, "ipc"],
    });
    return this.process;
  }

  /** Ends it at once, as a crash would. */
  kill(): Promise<void> {
    return this.end((child) => child.kill("SIGKILL"));
  }

  /** Lets it end by itself, as when the main process is gone. */
  abandon(): Promise<void> {
    return this.end((child) => child.disconnect());
  }

  /** The same while it has not even loaded. */
  async abandonAtItsStart(): Promise<void> {
    await this.kill();
    this.spawn();
    await this.abandon();
  }

  private async end(how: (child: ChildProcess) => void): Promise<void> {
    const child = this.process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const hasEnded = once(child, "exit");
    how(child);
    await hasEnded;
  }

  async stop(): Promise<void> {
    await this.kill();
    rmSync(path.dirname(this.homeFolder), { recursive: true, force: true });
  }

  fetch(route: string, init: RequestInit = {}): Promise<Response> {
    const headers = { Authorization: `Basic ${this.authToken}`, "Content-Type": "application/json", ...init.headers };
    return fetch(`http://127.0.0.1:${this.port}${route}`, { ...init, headers });
  }

  async post<Reply = CommandReply>(route: string, body: unknown): Promise<Reply> {
    return (await this.fetch(route, { method: "POST", body: JSON.stringify(body) })).json() as Reply;
  }

  /** Answers the rows of each statement. Fails with the server's message. */
  async run(dbName: string, queries: QueryBatch, transactionOpts?: ITransactionOpts): Promise<SqlRow[][]> {
    const reply = await this.post<QueryReply>("/queries", { type: "runQueries", dbName, queries, transactionOpts });
    if (reply.status === "error") throw new Error(reply.message);
    return reply.result.map(({ rows }) => rows);
  }

  /** Runs one statement and answers its rows. */
  async query(dbName: string, text: string, ...values: SqlValue[]): Promise<SqlRow[]> {
    const [rows] = await this.run(dbName, { type: "usual", values: [{ text, values }] });
    return rows!;
  }
}
