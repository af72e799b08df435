/*
 * Runs in a shared worker and carries commands between it and its windows, one `MessagePort` each.
 * A command sent to a window gets an id and waits in `awaitingCommands` until a reply with that id
 * settles it, or until the window closes or stays silent too long and it is cancelled. Incoming
 * messages pass through `handleMessage`, which also records the signs of life that a timer checks.
 * Ids of cancelled and completed commands are kept for a while, to tell a late reply from one that
 * nobody can explain.
 */
import { addConsoleErrorListener } from "#client/diagnostics/console.ts";
import { nextStringId } from "#client/runtime/values/string_ids.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { answerCommand } from "./command_reply.ts";
import {
  type CommandHandlers,
  type Linker,
  type LinkerDebugInfo,
  type LinkerRef,
  transferablesOf,
} from "./gigalink.ts";
import { type CommandReply, fromSentError, type LinkMessage, toSentError, toText } from "./linker_messages.ts";

/**
 * Beyond this the oldest id is forgotten, and a late reply to it is reported like an unknown one.
 */
const MAX_CANCELLED = 1000;
const MAX_COMPLETED = 100;
/** The command through which the worker runs functions in windows. */
const RUN_TAB_FUNCTION = "runTabFunction";

export interface SharedWorkerLinkerOptions {
  heartbeatInterval?: number;
  /** So many missed heartbeats in a row, and functions that run in the window count as failed. */
  portDieAfterNAttempts?: number;
}

interface PortRecord {
  port: MessagePort;
  lastHeartbeatAt: number;
  missedHeartbeatCounter: number;
  /**
   * Set by a `tabClosed` message and cleared by any other, so a window that comes back is used
   * again.
   */
  tabClosed: boolean;
}

interface AwaitingCommand {
  record: PortRecord;
  command: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * Serves only to describe a further reply to a command that has already been answered.
 */
interface CompletedCommand {
  port: MessagePort;
  commandPrefix: string;
  replyType: string;
  completedAt: number;
  fromRequestedPort: boolean;
}

export const TAB_CLOSED = "Tab closed";
export const TAB_SILENT = "Tab stopped responding";

/**
 * A class of its own lets `sendCommandToAll` tell a closed window from a failed handler, whose
 * error arrives as a plain `Error`.
 */
class TabClosedError extends Error {
  constructor() {
    super(TAB_CLOSED);
  }
}

/**
 * As much of the global scope as the linker uses, so that a test can pass an object of its own.
 */
export type SharedWorkerScope = Pick<typeof globalThis, "addEventListener"> & {
  onconnect: ((event: MessageEvent) => void) | null;
  close(): void;
};

/**
 * The shared worker's side of its links to all windows. A closed window's port stays in the list, marked closed. The
 * worker sends no command before a window has said that it listens.
 */
export class SharedWorkerLinker implements Linker {
  private handlers: CommandHandlers = {};
  /**
   * One flag for all windows: the first `init` from any of them sets it, and nothing resets it.
   */
  private readonly isInitializedState = new WaitableFlag("isInitializedState");
  /**
   * In order of connection, which decides where `sendCommand` goes. Since closed windows stay, a
   * ref to one fails with "Tab closed" and not with "Wrong ref type".
   */
  private readonly ports: PortRecord[] = [];
  private readonly awaitingCommands = new Map<string, AwaitingCommand>();
  /** The port to which a cancelled command had been sent. */
  private readonly cancelledCommands = new Map<string, MessagePort>();
  private readonly completedCommands = new Map<string, CompletedCommand>();
  /**
   * Also counts commands that are cancelled or cannot be posted, which `completedCommandCount`
   * leaves out.
   */
  private startedCommandCount = 0;
  private completedCommandCount = 0;
  private readonly heartbeatInterval: number;
  private readonly portDieAfterNAttempts: number;

  constructor(
    workerName: string,
    { heartbeatInterval = 5000, portDieAfterNAttempts = 10 }: SharedWorkerLinkerOptions = {},
    scope = globalThis as unknown as SharedWorkerScope,
  ) {
    if (!("onconnect" in scope)) throw new Error("SharedWorkerLinker should be used only in worker");
    this.heartbeatInterval = heartbeatInterval;
    this.portDieAfterNAttempts = portDieAfterNAttempts;
    addConsoleErrorListener((error, params, reporterFrames) => {
      const sent = error instanceof Error ? toSentError(error) : undefined;
      // Parameters go as text, because a value that cannot be cloned would make posting throw.
      const entry = { message: sent ? String(error) : toText(error), error: sent, optionalParams: params.map(toText) };
      this.postToAll({ type: "workerLog", data: { ...entry, reporterFrames } });
    });
    scope.onconnect = ({ ports }) => {
      for (const port of ports) this.connect(port);
    };
    scope.addEventListener("error", (event) => void this.tellOfError("errorHappened", event.error ?? event.message));
    scope.addEventListener("unhandledrejection", (event) => void this.tellOfError("unhandledPromise", event.reason));
    setInterval(() => this.checkHeartbeats(), heartbeatInterval);
    // The channel bears the worker's name, so a page of the same origin can end the worker without
    // having a port to it.
    new BroadcastChannel(workerName).addEventListener("message", ({ data }) => {
      if (data === "die") scope.close();
    });
  }

  registerGigalink(handlers: CommandHandlers): void {
    this.handlers = handlers;
  }

  async sendCommand(command: string, args: unknown[]): Promise<unknown> {
    // The window that connected first among the open ones, even if it has missed heartbeats.
    const open = this.ports.find((record) => !record.tabClosed);
    if (!open) throw new Error("No ports available");
    return this.sendTo(open, command, args);
  }

  async sendCommandToAll(command: string, args: unknown[]) {
    // Each window yields a list of one result, or an empty one if it is closed, and `flat()` joins
    // them. Any other failure rejects the whole call, though the commands sent to the other
    // windows run on.
    const results = await Promise.all(
      this.ports.map(async (record) => {
        try {
          return [{ ref: new PortRef(record.port), result: await this.sendTo(record, command, args) }];
        } catch (error) {
          if (error instanceof TabClosedError) return [];
          throw error;
        }
      }),
    );
    return results.flat();
  }

  async sendCommandToRef(ref: LinkerRef, command: string, args: unknown[]): Promise<unknown> {
    const record = ref.type === "SharedLinkerRef" && this.ports.find(({ port }) => port === ref.current);
    if (!record) throw new Error("Wrong ref type");
    return this.sendTo(record, command, args);
  }

  getCurrentRefs(): LinkerRef[] {
    // Includes closed windows, unlike `getResponsiveRefs`.
    return this.ports.map(({ port }) => new PortRef(port));
  }

  getResponsiveRefs(): LinkerRef[] {
    // `filter` makes a new array, so the sorting leaves the order of `ports` alone.
    return this.ports
      .filter((record) => !record.tabClosed && record.missedHeartbeatCounter === 0)
      .sort((a, b) => b.lastHeartbeatAt - a.lastHeartbeatAt)
      .map(({ port }) => new PortRef(port));
  }

  debugInfo(): LinkerDebugInfo {
    return {
      lastLogs: [],
      lastErrors: [],
      runningCommands: [],
      lastFailedCommands: [],
      lastFinishedCommands: [],
      lastHeartbeatAt: 0,
      missedHeartbeatCounter: 0,
      generation: 0,
      linkerName: "SharedWorkerLinker",
    };
  }

  private async sendTo(record: PortRecord, command: string, args: unknown[]): Promise<unknown> {
    // The wait comes before the check, since the window may close in the meantime.
    await this.isInitializedState.waitUntilTrue();
    // No message will come any more that ends the wait for a closed window.
    if (record.tabClosed) throw new TabClosedError();
    this.startedCommandCount++;
    const id = nextStringId();
    try {
      return await new Promise((resolve, reject) => {
        // Entered before posting. If an argument cannot be cloned, `postMessage` throws inside the
        // promise, which rejects it, and `finally` removes the entry.
        this.awaitingCommands.set(id, { record, command, resolve, reject });
        const message: LinkMessage = { type: "handleCommand", data: { id, command, args } };
        record.port.postMessage(message, transferablesOf(args));
      });
    } finally {
      this.awaitingCommands.delete(id);
    }
  }

  private connect(port: MessagePort): void {
    post(port, { type: "heartbeat" });
    // Counting from now gives a new window more than two full intervals before its first miss.
    const record = { port, lastHeartbeatAt: Date.now(), missedHeartbeatCounter: 0, tabClosed: false };
    this.ports.push(record);
    // The listener is tied to this record, so a message needs no sender field. Ports listened to
    // in this way deliver nothing until `start()`.
    port.addEventListener("message", ({ data }) => void this.handleMessage(record, data));
    port.start();
  }

  private async handleMessage(record: PortRecord, message: LinkMessage): Promise<void> {
    // A copy from before the update, because the message itself counts as a sign of life. After 60
    // seconds of silence the copy still shows that gap, while the record already shows none.
    const before = { ...record };
    if (message.type !== "tabClosed") {
      record.tabClosed = false;
      record.lastHeartbeatAt = Date.now();
      record.missedHeartbeatCounter = 0;
    }
    switch (message.type) {
      case "init":
        // Releases the commands and error notices that wait for a first window.
        this.isInitializedState.set(true);
        // The window holds back its own commands until this arrives, and connects anew if it takes
        // too long.
        return post(record.port, { type: "initialized" });
      case "handleCommand":
        return answerCommand(this.handlers, new PortRef(record.port), message.data, (reply, transfer) =>
          post(record.port, reply, transfer),
        );
      case "commandHandled":
      case "commandRaisedException":
        return this.completeCommand(message, before);
      case "heartbeat":
        return post(record.port, { type: "heartbeat" });
      case "tabClosed":
        record.tabClosed = true;
        return this.cancelCommands(record, new TabClosedError());
      default:
        console.error(`Unknown message received: ${JSON.stringify(message)}`);
        post(record.port, { type: "gotUnknownMessage", data: message });
    }
  }

  /**
   * Settles the waiting command that the reply names. If none waits under that id, a reply from
   * the port whose command was cancelled is merely late and is dropped; anything else is reported.
   */
  private completeCommand(reply: CommandReply, sender: PortRecord): void {
    const { id } = reply.data;
    const awaiting = this.awaitingCommands.get(id);
    if (!awaiting) {
      if (this.cancelledCommands.get(id) !== sender.port) this.reportUnexpectedReply(reply, sender);
      return;
    }
    this.completedCommandCount++;
    remember(this.completedCommands, MAX_COMPLETED, id, {
      port: sender.port,
      commandPrefix: awaiting.command.slice(0, 128),
      replyType: reply.type,
      completedAt: Date.now(),
      fromRequestedPort: awaiting.record.port === sender.port,
    });
    this.awaitingCommands.delete(id);
    if (reply.type === "commandHandled") awaiting.resolve(reply.data.res);
    else awaiting.reject(fromSentError(reply.data));
  }

  private checkHeartbeats(): void {
    for (const record of this.ports) {
      if (record.tabClosed) continue;
      post(record.port, { type: "heartbeat" });
      // With the defaults, a miss counts once the silence exceeds 10 seconds, and the tenth in a
      // row falls 55 to 60 seconds after the last message.
      if (Date.now() - record.lastHeartbeatAt <= 2 * this.heartbeatInterval) continue;
      record.missedHeartbeatCounter++;
      // Other commands keep waiting: a frozen window may still come back and answer them.
      if (record.missedHeartbeatCounter === this.portDieAfterNAttempts) {
        this.cancelCommands(record, new Error(TAB_SILENT), RUN_TAB_FUNCTION);
      }
    }
  }

  /**
   * Rejects what waits for this window, or only the commands of one name. The id is remembered
   * first, so that a reply still on its way is recognised.
   */
  private cancelCommands(record: PortRecord, error: Error, onlyCommand?: string): void {
    for (const [id, awaiting] of this.awaitingCommands) {
      if (awaiting.record !== record || (onlyCommand && awaiting.command !== onlyCommand)) continue;
      remember(this.cancelledCommands, MAX_CANCELLED, id, record.port);
      this.awaitingCommands.delete(id);
      awaiting.reject(error);
    }
  }

  private async tellOfError(type: "errorHappened" | "unhandledPromise", error: unknown): Promise<void> {
    // An error during startup is thus held until a window can hear of it.
    await this.isInitializedState.waitUntilTrue();
    this.postToAll({ type, data: toSentError(error) });
  }

  private reportUnexpectedReply(reply: CommandReply, sender: PortRecord): void {
    const { id, command } = reply.data;
    // `completeCommand` has already dropped replies from the port of the cancelled command, so an
    // entry found here belongs to another port.
    const cancelledFor = this.cancelledCommands.get(id);
    const completed = this.completedCommands.get(id);
    const record = {
      replyType: reply.type,
      command: command?.slice(0, 128),
      replyId: id.slice(0, 128),
      cancellationState: cancelledFor ? "other-port" : "unrecorded",
      pendingCount: this.awaitingCommands.size,
      recentCancellationCount: this.cancelledCommands.size,
      registeredPortCount: this.ports.length,
      portWasClosed: sender.tabClosed,
      priorHeartbeatAgeMs: Date.now() - sender.lastHeartbeatAt,
      priorMissedHeartbeats: sender.missedHeartbeatCounter,
      recentCompletionCount: this.completedCommands.size,
      startedCommandCount: this.startedCommandCount,
      completedCommandCount: this.completedCommandCount,
      ...(completed && {
        recentCompletionKind: completed.replyType,
        sinceRecentCompletionMs: Date.now() - completed.completedAt,
        recentCompletionPortMatchesReply: completed.port === sender.port,
        recentCompletionCommandPrefixMatchesReply: completed.commandPrefix === command?.slice(0, 128),
        recentCompletionWasFromRequestedPort: completed.fromRequestedPort,
      }),
      ...(reply.type === "commandRaisedException" && { replyErrorType: reply.data.type }),
    };
    const text = `Failed to find matching message: ${JSON.stringify(record)}`;
    console.error(text);
    this.postToAll({ type: "errorHappened", data: { type: "unknown", error: text } });
  }

  private postToAll(message: LinkMessage): void {
    for (const { port, tabClosed } of this.ports) if (!tabClosed) post(port, message);
  }
}

/**
 * Made anew for each call, so two refs to one window are compared with `isEqual`, not `===`.
 */
class PortRef implements LinkerRef {
  readonly type = "SharedLinkerRef";

  constructor(readonly current: MessagePort) {}

  isEqual(other: LinkerRef): boolean {
    if (other.type !== this.type) throw new Error("Can't compare different refs");
    return other.current === this.current;
  }
}

function post(port: MessagePort, message: LinkMessage, transfer: Transferable[] = []): void {
  port.postMessage(message, transfer);
}

/** Keeps the newest entries. */
function remember<V>(entries: Map<string, V>, limit: number, id: string, value: V): void {
  entries.set(id, value);
  // A `Map` iterates in order of insertion, so its first key is the oldest: with a limit of 100,
  // the 101st id pushes out the first.
  if (entries.size > limit) entries.delete(entries.keys().next().value!);
}
