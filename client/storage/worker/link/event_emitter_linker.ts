/*
 * Carries commands and answers between two sides of an event emitter, alike in both directions.
 * `registerGigalink` begins the start: pings go out until something is heard, `initialize` brings
 * the other side its data, and ordinary commands wait until that is done. `send` files each
 * command in `pending` under its id. `receive` runs an incoming command through `answerCommand`,
 * or settles the pending one that a reply names.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { nextStringId } from "#client/runtime/values/string_ids.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { answerCommand } from "./command_reply.ts";
import { Disposer } from "./disposer.ts";
import type { CommandHandlers, Linker, LinkerDebugInfo, LinkerRef, LoggedCommand } from "./gigalink.ts";
import { type CommandCall, type CommandReply, fromSentError } from "./linker_messages.ts";
import { addToList, toFinished, withoutArguments } from "./logged_commands.ts";

const PING_MS = 500;
/**
 * Counted from the sending of a command, without the wait for the start. A handler that takes
 * longer goes on at the other side, but its caller has already got an error.
 */
const TIMEOUT_MS = 5000;

/** Whatever carries named events between two sides. */
export interface EventCarrier {
  /**
   * A promise that comes back is awaited, and its rejection fails the command without waiting for
   * the timeout.
   */
  emit(event: string, message: EmittedMessage): unknown;
  /** Answers a function that ends it. */
  on(event: string, listener: (message: EmittedMessage) => void): () => void;
}

type EmittedMessage = ({ type: "command" } & CommandCall) | CommandReply;

export interface EventEmitterLinkerOptions {
  /** The event through which this side speaks. The other side listens to it, and speaks through `receives`. */
  sends: string;
  receives: string;
  /** What the other side gets before any command. */
  getInitializationData?(): unknown;
  /** Takes what the other side sends of that kind. */
  onInitialize?(data: any): unknown;
  /** Runs when the other side has been told, before the first command. */
  afterStart?(): unknown;
}

interface PendingCommand extends LoggedCommand {
  resolve(result?: unknown): void;
  reject(error: Error): void;
}

/**
 * One side of a link over an event emitter. Nobody can know when the other side begins to listen: it is asked again and again,
 * and commands wait until it has answered.
 */
export class EventEmitterLinker implements Linker {
  /**
   * After a successful start, a timeout sets "disconnected", and the next message of either kind
   * sets "connected" again.
   */
  readonly connectionState = new ReactiveVar<"connecting" | "connected" | "disconnected">("connecting");
  private handlers: CommandHandlers = {};
  /**
   * Unset until `registerGigalink`. A failed start is not tried again: later commands fail with
   * the same reason.
   */
  private initialization?: Promise<void>;
  private isInitialized = false;
  /**
   * Set by the first message that arrives, whatever it is, and not reset here.
   */
  private readonly isPeerReady = new WaitableFlag("isPeerReady");
  /**
   * Holds only what this side has sent, from sending until it is settled.
   */
  private readonly pending = new Map<string, PendingCommand>();
  private readonly disposer = new Disposer();
  private readonly lastErrors: LinkerDebugInfo["lastErrors"] = [];
  private readonly lastFailedCommands: LoggedCommand[] = [];
  private readonly lastFinishedCommands: LoggedCommand[] = [];
  private lastHeartbeatAt = 0;
  private readonly ref: LinkerRef = {
    current: this,
    type: "DedicatedLinkerRef",
    isEqual: (other) => other.current === this,
  };
  /** They belong to the link itself. */
  private readonly coreHandlers: CommandHandlers = {
    // Nothing to do: the arrival of the ping marks its sender as ready, and the answer does the
    // same at the other end.
    initializationPing: () => {},
    initialize: (_peer, data) => this.options.onInitialize?.(data),
  };

  constructor(
    private readonly emitter: EventCarrier,
    private readonly options: EventEmitterLinkerOptions,
  ) {
    // Listening begins here, so pings are answered even before `registerGigalink`.
    this.disposer.addToDispose(emitter.on(options.receives, (message) => void this.receive(message)));
  }

  registerGigalink(handlers: CommandHandlers): void {
    // In place before the first ping leaves, since the other side may send commands soon after it.
    this.handlers = handlers;
    this.initialization = this.initialize();
    // Whoever sends a command hears of it.
    this.initialization.catch(() => {});
  }

  sendCommand(command: string, args: unknown[]): Promise<unknown> {
    return this.sendCommandToRef(this.ref, command, args);
  }

  async sendCommandToAll(command: string, args: unknown[]) {
    return [{ ref: this.ref, result: await this.sendCommand(command, args) }];
  }

  async sendCommandToRef(ref: LinkerRef, command: string, args: unknown[]): Promise<unknown> {
    if (!this.ref.isEqual(ref)) throw new Error("Invalid ref type for EventEmitterLinker");
    // Core commands belong to the start and must not wait for its end.
    if (!Object.hasOwn(this.coreHandlers, command)) await this.waitUntilInitialized(command);
    return this.send(command, args).answer;
  }

  getCurrentRefs(): LinkerRef[] {
    return [this.ref];
  }

  debugInfo(): LinkerDebugInfo {
    return {
      lastLogs: [],
      lastErrors: this.lastErrors,
      runningCommands: [...this.pending.values()].map(withoutArguments),
      lastFailedCommands: this.lastFailedCommands,
      lastFinishedCommands: this.lastFinishedCommands,
      lastHeartbeatAt: this.lastHeartbeatAt,
      missedHeartbeatCounter: 0,
      generation: 1,
      linkerName: "EventEmitterLinker",
    };
  }

  /** Neither listens nor asks any more. */
  dispose(): void {
    // The ping loop notices this at its next round and fails the start.
    this.disposer.dispose();
    this.connectionState.set("disconnected");
  }

  private async initialize(): Promise<void> {
    try {
      await this.waitForPeerReadiness();
      await this.send("initialize", [await this.options.getInitializationData?.()]).answer;
      // It must not await an ordinary command over this link: that would wait for the start, which
      // waits for this.
      await this.options.afterStart?.();
      this.isInitialized = true;
      this.connectionState.set("connected");
    } catch (error) {
      addToList(this.lastErrors, { msg: `Failed to initialize: ${error}`, happenedAt: Date.now() });
      console.error("[EventEmitterLinker] Fatal initialization error:", error);
      this.connectionState.set("disconnected");
      throw error;
    }
  }

  private async waitForPeerReadiness(): Promise<void> {
    console.log("waitForPeerReadiness");
    for (let pings = 1; !this.isPeerReady.triggered; pings++) {
      if (this.disposer.isDisposed) throw new Error("The link has ended");
      const { id, answer } = this.send("initializationPing", []);
      answer.catch(() => console.log("Readiness check failed: ", pings));
      // Any message ends the wait early, for example the other side's own ping.
      await orAfter(PING_MS, this.isPeerReady.waitUntilTrue());
      const ping = this.pending.get(id);
      // The other side's ping may have come before the answer to this one. Left pending, it would
      // time out after 5000 ms and mark a working link as disconnected.
      if (this.isPeerReady.triggered) ping?.resolve();
      else if (ping) {
        console.log("Readiness check timed out, canceling previous cmd", id);
        // Given up after 500 ms. Otherwise about ten unanswered pings would be pending at a time.
        ping.reject(new Error("Readiness check timed out"));
      }
    }
    console.log("Readiness check succeeded");
  }

  private async waitUntilInitialized(command: string): Promise<void> {
    if (!this.initialization) {
      throw new Error(
        `EventEmitterLinker not initialized. Cannot send command '${command}' before registerGigalink is called.`,
      );
    }
    try {
      await this.initialization;
    } catch (error) {
      const reason = error instanceof Error ? error.message : error;
      throw new Error(`EventEmitterLinker initialization failed. Cannot send command '${command}': ${reason}`);
    }
  }

  private send(command: string, args: unknown[]): { id: string; answer: Promise<unknown> } {
    const id = nextStringId();
    // The logged copy leaves the arguments out, so the lists of past commands do not keep them
    // alive.
    const logged: LoggedCommand = { command, number: id, arguments: [], startedAt: Date.now() };
    let phase = "dispatch";
    let timer: ReturnType<typeof setTimeout>;
    const answer = new Promise<unknown>((resolve, reject) => {
      // Filed before the message goes out, so that even the quickest answer finds it.
      this.pending.set(id, { ...logged, resolve, reject });
      timer = setTimeout(() => {
        // During the start a timeout is left to `initialize`, which sets the state when it fails.
        if (this.isInitialized) this.connectionState.set("disconnected");
        const facts = `phase=${phase} initialized=${this.isInitialized} timeoutMs=${TIMEOUT_MS}`;
        const elapsed = Date.now() - logged.startedAt;
        reject(new Error(`Command timed out; command=${command.slice(0, 80)} ${facts} elapsedMs=${elapsed}`));
      }, TIMEOUT_MS);
      this.emit({ type: "command", id, command, args }).then(
        () => {
          phase = "acknowledgement";
        },
        (error) => {
          console.error(`[EventEmitterLinker] Failed to send command '${command}':`, error);
          reject(error);
        },
      );
    }).finally(() => {
      clearTimeout(timer);
      this.pending.delete(id);
    });
    // This branch only keeps the lists. The caller gets `answer` itself, and with it the error.
    answer.then(
      () => addToList(this.lastFinishedCommands, toFinished(logged)),
      (error) => addToList(this.lastFailedCommands, { ...toFinished(logged), error: String(error) }),
    );
    return { id, answer };
  }

  /**
   * Being async, it turns an emitter that throws at once into a rejection, which `send` handles
   * like any other.
   */
  private async emit(message: EmittedMessage): Promise<void> {
    await this.emitter.emit(this.options.sends, message);
  }

  private async receive(message: EmittedMessage): Promise<void> {
    this.lastHeartbeatAt = Date.now();
    this.isPeerReady.set(true);
    if (this.isInitialized) this.connectionState.set("connected");
    if (message.type === "command") {
      // The core handlers come last, so a registered command of the same name cannot replace them.
      const handlers = { ...this.handlers, ...this.coreHandlers };
      await answerCommand(
        handlers,
        this.ref,
        message,
        // A caller that has gone needs no answer.
        (reply) => void this.emit(reply as CommandReply).catch(() => {}),
      );
      return;
    }
    // Empty when the command has already timed out or was given up: a late answer is dropped.
    const awaiting = this.pending.get(message.data.id);
    if (message.type === "commandHandled") awaiting?.resolve(message.data.res);
    else awaiting?.reject(fromSentError(message.data));
  }
}
