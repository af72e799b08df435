/*
 * Runs batches of queries on read-only SQLite files in worker threads and answers their rows. A
 * call takes an idle thread, starts one while fewer than three exist, or waits in line. The batch
 * travels to the worker as one message, and either all results or one failure comes back.
 * Afterwards the thread goes to the call that has waited longest, or rests in the idle list until
 * its timer ends it.
 */
import { createRequire } from "node:module";
import { Worker } from "node:worker_threads";
import type { IQuery, IRunRes } from "#libs/shared/sqlite_wire.ts";
import { toBindable } from "./native_operations.ts";

const MOST_THREADS = 3;
const IDLE_MS = 5000;

interface SideRead {
  file: string;
  queries: readonly { text: string; values: ReturnType<typeof toBindable>[] }[];
}

type Answer = { results: IRunRes[] } | { failure: string };

/** Reads much in threads of its own, several at a time, so that nobody else waits for it meanwhile. It sees what is committed. */
export class SideReads {
  private readonly idle: ReadingThread[] = [];
  private readonly waiting: ((thread: ReadingThread) => void)[] = [];
  /**
   * Counts busy and idle threads together; a replacement takes over the place of the ended one.
   */
  private threads = 0;

  async run(file: string, queries: readonly IQuery[]): Promise<IRunRes[]> {
    const thread = await this.nextThread();
    try {
      return await thread.run({
        file,
        queries: queries.map(({ text, values }) => ({ text, values: values.map(toBindable) })),
      });
    } finally {
      this.giveBack(thread);
    }
  }

  private nextThread(): ReadingThread | Promise<ReadingThread> {
    const thread = this.idle.pop();
    if (thread) return thread;
    if (this.threads === MOST_THREADS) return new Promise((resolve) => this.waiting.push(resolve));
    this.threads++;
    return new ReadingThread();
  }

  /**
   * With three reads running, a fourth waits: the first thread to come back goes straight to it,
   * and the count stays at 3.
   */
  private giveBack(thread: ReadingThread): void {
    const next = thread.hasEnded ? new ReadingThread() : thread;
    const waiting = this.waiting.shift();
    if (waiting) waiting(next);
    else {
      this.idle.push(next);
      next.endAfter(IDLE_MS, () => {
        // It leaves the list before its worker is terminated, so that no call picks up a thread
        // that is ending.
        this.idle.splice(this.idle.indexOf(next), 1);
        this.threads--;
      });
    }
  }
}

class ReadingThread {
  hasEnded = false;
  private readonly worker: Worker;
  private timer?: NodeJS.Timeout;

  constructor() {
    this.worker = new Worker(`(${answerReads})()`, {
      eval: true,
      workerData: { engine: createRequire(import.meta.url).resolve("better-sqlite3") },
    });
    // Without a listener, an error event would be thrown in this process. The exit that follows
    // rejects the running read.
    this.worker.on("error", () => {}).on("exit", () => (this.hasEnded = true));
    this.worker.unref();
  }

  run(read: SideRead): Promise<IRunRes[]> {
    clearTimeout(this.timer);
    return new Promise((resolve, reject) => {
      const onExit = () => reject(new Error("A reading thread has ended"));
      // Answers carry no id, so a thread may have just one read at a time.
      this.worker.once("exit", onExit).once("message", (answer: Answer) => {
        this.worker.off("exit", onExit);
        if ("failure" in answer) reject(new Error(answer.failure));
        else resolve(answer.results);
      });
      this.worker.postMessage(read);
    });
  }

  endAfter(ms: number, onEnd: () => void): void {
    this.timer = setTimeout(() => {
      onEnd();
      void this.worker.terminate();
    }, ms).unref();
  }
}

/** Travels as text: it uses nothing of this file. Between two reads it holds no file, which may be moved or replaced then. */
function answerReads() {
  const { parentPort, workerData } = process.getBuiltinModule("node:worker_threads");
  const Database = process.getBuiltinModule("node:module").createRequire(workerData.engine)(workerData.engine);
  parentPort!.on("message", ({ file, queries }: SideRead) => {
    try {
      const database = new Database(file, { readonly: true, fileMustExist: true });
      try {
        const results = queries.map(({ text, values }) => {
          const startedAt = Date.now();
          const rows = database.prepare(text).all(values);
          // The time covers preparing and running together, hence the 0 beside it.
          return { rows, performance: { execTime: Date.now() - startedAt, prepareTime: 0 } };
        });
        parentPort!.postMessage({ results });
      } finally {
        database.close();
      }
    } catch (error) {
      parentPort!.postMessage({ failure: String((error as Error).message) });
    }
  });
}
