import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";

interface PendingCommand {
  method: string;
  sessionId: string | undefined;
  resolve(result: any): void;
  reject(error: Error): void;
}

const UNANSWERED_MS = 1500;
const MAX_TRIES = 20;

/** The browser's debugging protocol over the two pipes that `--remote-debugging-pipe` reads and writes. */
export class DevToolsPipe {
  /** Commands and events of the browser as a whole. */
  readonly browser = new DevToolsSession(this, undefined);
  private sessionsById = new Map<string, DevToolsSession>();
  private pending = new Map<number, PendingCommand>();
  private lastId = 0;
  private isClosed = false;
  private unfinished: string[] = [];

  constructor(
    private input: Writable,
    output: Readable,
  ) {
    output.setEncoding("utf8");
    output.on("data", (text: string) => this.read(text));
    output.on("close", () => this.close());
    // The end of the browser is told by `close`.
    for (const stream of [input, output]) stream.on("error", () => {});
  }

  /** The session of a page, a frame or a worker, by the id with which it was attached. */
  session(id: string): DevToolsSession {
    const session = this.sessionsById.get(id) ?? new DevToolsSession(this, id);
    this.sessionsById.set(id, session);
    return session;
  }

  send(method: string, params: object, sessionId: string | undefined): Promise<any> {
    const answer = new Promise<any>((resolve, reject) => {
      if (this.isClosed) return reject(new Error(`${method}: the browser has ended`));
      const id = ++this.lastId;
      this.pending.set(id, { method, sessionId, resolve, reject });
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
    // Many commands need no answer, and their page may be gone by then: that is no unhandled failure.
    answer.catch(() => {});
    return answer;
  }

  private read(text: string) {
    const [first, ...rest] = text.split("\0");
    this.unfinished.push(first);
    for (const next of rest) {
      const message = this.unfinished.join("");
      this.unfinished = [next];
      this.receive(JSON.parse(message));
    }
  }

  private receive(message: any) {
    const call = this.pending.get(message.id);
    this.pending.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else if (call) call.resolve(message.result);
    if (!message.method) return;
    const session = message.sessionId ? this.sessionsById.get(message.sessionId) : this.browser;
    session?.emit(message.method, message.params);
    if (message.method !== "Target.detachedFromTarget") return;
    const { sessionId } = message.params;
    const ended = this.sessionsById.get(sessionId);
    this.sessionsById.delete(sessionId);
    // The browser may leave them without an answer.
    this.giveUp("its target is gone", (command) => command.sessionId === sessionId);
    ended?.emit("detached");
  }

  private close() {
    this.isClosed = true;
    this.giveUp("the browser has ended", () => true);
  }

  private giveUp(reason: string, isMeant: (command: PendingCommand) => boolean) {
    for (const [id, command] of this.pending) {
      if (!isMeant(command)) continue;
      this.pending.delete(id);
      command.reject(new Error(`${command.method}: ${reason}`));
    }
  }
}

/** Emits the protocol's events by their method, and "detached" when its target is gone. */
export class DevToolsSession extends EventEmitter {
  constructor(
    private pipe: DevToolsPipe,
    readonly id: string | undefined,
  ) {
    super();
  }

  send(method: string, params: object = {}): Promise<any> {
    return this.pipe.send(method, params, this.id);
  }

  /**
   * For commands that can be given twice and need a process of the browser that may end at any moment: what it has not
   * answered by then is never answered, and the process that takes its place knows nothing of it.
   */
  async sendUntilAnswered(method: string, params: object = {}): Promise<any> {
    const answers: Promise<{ result: any }>[] = [];
    for (let tries = 1; tries <= MAX_TRIES; tries++) {
      answers.push(this.send(method, params).then((result) => ({ result })));
      const answered = await Promise.race([...answers, sleep(UNANSWERED_MS)]);
      if (answered) return answered.result;
    }
    throw new Error(`${method}: the browser does not answer`);
  }

  /** For pages that may have loaded before anybody listened to their events. */
  async untilLoaded(isLoaded = "document.readyState === 'complete'") {
    const condition = `location.href !== 'about:blank' && ${isLoaded}`;
    for (const deadline = Date.now() + 30_000; Date.now() < deadline; await sleep(20)) {
      // While one document gives way to the next, there is none to ask.
      if (await this.evaluate(condition).catch(() => false)) return;
    }
    throw new Error("The page has not loaded");
  }

  /** The value of a script, once its promise is settled. Fails as the script does. */
  async evaluate(expression: string): Promise<any> {
    const options = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.send("Runtime.evaluate", options);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
}
