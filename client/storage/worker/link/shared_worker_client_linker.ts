import { nextStringId } from "#client/runtime/values/string_ids.ts";
import { answerCommand } from "./command_reply.ts";
import {
  type CommandHandlers,
  type Linker,
  type LinkerDebugInfo,
  type LinkerRef,
  type LoggedCommand,
  transferablesOf,
} from "./gigalink.ts";
import { fromSentError, type LinkMessage, type WorkerLogEntry } from "./linker_messages.ts";
import { addToList, toFinished, withoutArguments } from "./logged_commands.ts";

const HEARTBEAT_MS = 5000;
const ANSWER_HEARTBEAT_MS = 2500;
/** Doubled with each attempt, so that a worker that is slow to start gets its time. */
const FIRST_CONNECT_TIMEOUT_MS = 1000;

export interface ClientLinkerOptions {
  /** An error of the worker after which it is started anew. */
  restartOnErrorMatch?(error: Error): boolean;
  /** The text of an error that nobody caught in the worker. */
  onError?(text: string): void;
  onLog?(entry: WorkerLogEntry): void;
  /** The worker answers. Called again after each restart. */
  onConnected?(): void;
}

/** A shared worker, or what leads to one. */
export interface WorkerConnection {
  port: MessagePort;
  addEventListener(type: "error", listener: (event: Event) => void): void;
}

/** What a command fails with that was under way when its worker ended. Nobody knows whether it ran. */
export class WorkerGoneError extends Error {}

interface PendingCommand extends LoggedCommand {
  isSent: boolean;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * A window's side of its link to a shared worker. Commands wait here until the worker answers: a window can be linked to
 * one that is just ending, and then has to try again.
 */
export class SharedWorkerClientLinker implements Linker {
  protected readonly refType: LinkerRef["type"] = "SharedLinkerRef";
  protected readonly linkerName: string = "SharedWorkerClientLinker";
  private handlers: CommandHandlers = {};
  private port!: MessagePort;
  private isConnected = false;
  private connectTimer?: ReturnType<typeof setTimeout>;
  private readonly pending = new Map<string, PendingCommand>();
  private lastSentHeartbeatAt = 0;
  private lastHeartbeatAt = 0;
  private missedHeartbeatCounter = 0;
  /** Counts the links to workers, attempts included. */
  private generation = 0;
  private heartbeats?: ReturnType<typeof setInterval>;
  private readonly listeners = new AbortController();
  private readonly lastErrors: LinkerDebugInfo["lastErrors"] = [];
  private readonly lastFailedCommands: LoggedCommand[] = [];
  private readonly lastFinishedCommands: LoggedCommand[] = [];

  constructor(
    private readonly workerName: string,
    private readonly startWorker: () => WorkerConnection,
    private readonly options: ClientLinkerOptions = {},
  ) {}

  registerGigalink(handlers: CommandHandlers): void {
    this.handlers = handlers;
    this.connect();
    this.heartbeats = setInterval(() => this.beat(), HEARTBEAT_MS);
    // Also fires for a page that may come back; its next message then marks it as open again.
    const { signal } = this.listeners;
    globalThis.addEventListener("pagehide", () => this.post({ type: "tabClosed" }), { signal });
  }

  /** Ends the link for good. Whoever still waits for an answer hears of it. */
  stop(): void {
    this.post({ type: "tabClosed" });
    this.port.close();
    this.isConnected = false;
    clearTimeout(this.connectTimer);
    clearInterval(this.heartbeats);
    this.listeners.abort();
    for (const { command, reject } of this.pending.values()) {
      reject(new WorkerGoneError(`${this.workerName} was stopped during ${command}`));
    }
  }

  /** Links to a new worker. Whatever was under way in the old one fails. */
  restart(reason: string): void {
    const lost = [...this.pending.values()].filter(({ isSent }) => isSent);
    this.connect();
    for (const { command, reject } of lost) {
      reject(new WorkerGoneError(`${this.workerName} was restarted during ${command}: ${reason}`));
    }
  }

  async sendCommand(command: string, args: unknown[]): Promise<unknown> {
    const number = nextStringId();
    const logged: LoggedCommand = { command, number, arguments: args, startedAt: Date.now() };
    try {
      const result = await new Promise((resolve, reject) => {
        const pending = { ...logged, resolve, reject, isSent: false };
        this.pending.set(number, pending);
        if (this.isConnected) this.postCommand(pending);
      });
      addToList(this.lastFinishedCommands, toFinished(logged));
      return result;
    } catch (error) {
      addToList(this.lastFailedCommands, { ...toFinished(logged), error: String(error) });
      throw error;
    } finally {
      this.pending.delete(number);
    }
  }

  async sendCommandToAll(command: string, args: unknown[]) {
    return [{ ref: this.getCurrentRefs()[0], result: await this.sendCommand(command, args) }];
  }

  async sendCommandToRef(ref: LinkerRef, command: string, args: unknown[]): Promise<unknown> {
    if (!this.getCurrentRefs()[0].isEqual(ref)) throw new Error("Wrong ref type");
    return this.sendCommand(command, args);
  }

  getCurrentRefs(): [LinkerRef] {
    const { port } = this;
    return [{ current: port, type: this.refType, isEqual: (other) => other.current === port }];
  }

  /** Heartbeats that the worker has missed in a row. */
  get missedHeartbeats(): number {
    return this.missedHeartbeatCounter;
  }

  debugInfo(): LinkerDebugInfo {
    return {
      lastLogs: [],
      lastErrors: this.lastErrors,
      runningCommands: [...this.pending.values()].map(withoutArguments),
      lastFailedCommands: this.lastFailedCommands,
      lastFinishedCommands: this.lastFinishedCommands,
      lastHeartbeatAt: this.lastHeartbeatAt,
      missedHeartbeatCounter: this.missedHeartbeatCounter,
      generation: this.generation,
      linkerName: this.linkerName,
    };
  }

  private connect(timeout = FIRST_CONNECT_TIMEOUT_MS): void {
    this.generation++;
    this.isConnected = false;
    this.port?.close();
    const worker = this.startWorker();
    const { port } = worker;
    this.port = port;
    worker.addEventListener("error", (event) =>
      this.onUncaught(new Error((event as ErrorEvent).message || startFailure)),
    );
    port.addEventListener("message", ({ data }) => {
      if (port === this.port) void this.handleMessage(data);
    });
    port.start();
    this.post({ type: "init" });
    clearTimeout(this.connectTimer);
    this.connectTimer = setTimeout(() => this.connect(2 * timeout), timeout);
  }

  private onInitialized(): void {
    clearTimeout(this.connectTimer);
    this.isConnected = true;
    // What it sends goes first.
    this.options.onConnected?.();
    for (const pending of this.pending.values()) if (!pending.isSent) this.postCommand(pending);
  }

  private postCommand(pending: PendingCommand): void {
    pending.isSent = true;
    const { number: id, command, arguments: args } = pending;
    try {
      this.post({ type: "handleCommand", data: { id, command, args } }, transferablesOf(args));
    } catch (error) {
      // Those behind it still have to go.
      pending.reject(error as Error);
    }
  }

  private async handleMessage(message: LinkMessage): Promise<void> {
    this.lastHeartbeatAt = Date.now();
    this.missedHeartbeatCounter = 0;
    switch (message.type) {
      case "initialized":
        return this.onInitialized();
      case "heartbeat":
        // The worker answers each heartbeat at once. Answering every answer would never end.
        if (Date.now() - this.lastSentHeartbeatAt > ANSWER_HEARTBEAT_MS) this.sendHeartbeat();
        return;
      case "handleCommand":
        return answerCommand(this.handlers, this.getCurrentRefs()[0], message.data, this.post.bind(this));
      case "commandHandled":
        return this.pending.get(message.data.id)?.resolve(message.data.res);
      case "commandRaisedException":
        return this.pending.get(message.data.id)?.reject(fromSentError(message.data));
      case "workerLog":
        return this.options.onLog?.(message.data);
      case "errorHappened":
      case "unhandledPromise":
        return this.onUncaught(fromSentError(message.data));
      case "gotUnknownMessage":
        console.error(`${this.workerName} did not understand`, message.data);
    }
  }

  private onUncaught(error: Error): void {
    addToList(this.lastErrors, { msg: error.message, happenedAt: Date.now() });
    this.options.onError?.(error.message);
    if (this.options.restartOnErrorMatch?.(error)) this.restart(error.message);
  }

  private beat(): void {
    if (Date.now() - this.lastHeartbeatAt > 2 * HEARTBEAT_MS) this.missedHeartbeatCounter++;
    this.sendHeartbeat();
  }

  private sendHeartbeat(): void {
    this.lastSentHeartbeatAt = Date.now();
    this.post({ type: "heartbeat" });
  }

  private post(message: LinkMessage, transfer: Transferable[] = []): void {
    this.port.postMessage(message, transfer);
  }
}

const startFailure = "Failed to start worker, check the the log right below or the network tab for reason";
