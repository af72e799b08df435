import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { orAfter, whenIdleAfterPaint } from "#client/runtime/waiting/sleep.ts";
import { notices } from "../../line/needs.ts";
import { flushAllTextCaches } from "../../line/zib_text_cache.ts";
import { rememberFocusOfEdit } from "../editing/undo_focus.ts";
import type { NotesPort } from "./notes_port.ts";

/** An edit that takes so long may never end, through a fault of ours or of what it waits for. */
const LONG_WRITE_MS = 10_000;

const busyQueues = new Set<WriteQueue>();

/** Whether a page that is left now would lose edits. */
export function hasUnwrittenEdits(): boolean {
  return busyQueues.size > 0;
}

export async function whenEditsAreWritten(): Promise<void> {
  await Promise.all([...busyQueues].map((queue) => queue.whenIdle()));
}

/** Not those that come meanwhile: one of them may wait for who calls this. */
export async function whenEditsUntilNowAreWritten(): Promise<void> {
  await Promise.all([...busyQueues].map((queue) => queue.last));
}

/** Before undo: the last thing that the user has done or typed, in whichever outline, is what it takes back. */
export async function writeAllEdits(): Promise<void> {
  // Edits take their texts along; what was only typed is a step of its own.
  await whenEditsAreWritten();
  // One that cannot be written is told of, and stays.
  await flushAllTextCaches().catch(() => {});
}

/**
 * Edits are on screen before they are written. Here they wait for their turn, so that each one finds the notes as the edits
 * before it have left them.
 */
export class WriteQueue {
  /** Never fails. */
  last: Promise<unknown> = Promise.resolve();
  private waiting = 0;

  constructor(
    private readonly notes: NotesPort,
    /** An edit has failed. Those behind it wait for what this does about it. */
    private readonly recover: () => Promise<void> = async () => {},
  ) {}

  /**
   * Nothing waits for a person in the body. What may take long without writing comes before; the edit goes on without it after a
   * while. Resolves to nothing when the
   * write fails; the failure is reported.
   */
  add<T>(name: string, body: () => Promise<T>, before?: () => Promise<unknown>): Promise<T | undefined> {
    const painted = Promise.all([this.last, whenIdleAfterPaint()]);
    return this.addBehind(before ? painted.then(() => this.prepare(name, before)) : painted, name, body);
  }

  /** For an edit that is on screen only when it is written: there is no paint to wait for. */
  addAtOnce<T>(name: string, body: () => Promise<T>): Promise<T | undefined> {
    return this.addBehind(this.last, name, body);
  }

  /** For what follows from edits and is none itself: undo never leads back to it, and nobody misses it. */
  addUpkeep(name: string, body: () => Promise<void>): Promise<void> {
    return this.addBehind(Promise.all([this.last, whenIdleAfterPaint()]), name, body, true);
  }

  /** Edits from now on wait until the notes that they build on are in memory. */
  waitFor(loading: Promise<unknown>): void {
    this.last = Promise.allSettled([this.last, loading]);
  }

  /** What is looked up for an edit makes it better, but neither it nor those behind it may be lost for that. */
  private async prepare(name: string, lookUp: () => Promise<unknown>): Promise<void> {
    const found = lookUp().catch((error) => failures().report(error, `looking up for ${name}`));
    await this.watch(() => orAfter(LONG_WRITE_MS, found));
  }

  private async addBehind<T>(
    start: Promise<unknown>,
    name: string,
    body: () => Promise<T>,
    isUpkeep = false,
  ): Promise<T | undefined> {
    this.waiting++;
    busyQueues.add(this);
    const write = (run: () => Promise<T>) => this.notes.write(name, () => this.watch(run));
    const withFocusOfEdit = isUpkeep ? undefined : rememberFocusOfEdit();
    const turn = start.then(() => (withFocusOfEdit ? withFocusOfEdit(write, body) : write(body)));
    const recover = () => this.recover().catch((error) => failures().report(error, "recovering from a failed edit"));
    const end = turn.catch(() => (isUpkeep ? undefined : recover()));
    this.last = end;
    try {
      return await turn;
    } catch (error) {
      failures().report(error, name);
      await end;
      return undefined;
    } finally {
      this.waiting--;
      if (this.waiting === 0) busyQueues.delete(this);
    }
  }

  /**
   * The edits behind a long one go on waiting, because they build on it. But nothing that is written by now, here or in
   * other lines, waits with them for the disk, and the user hears of the rest.
   */
  private async watch<T>(run: () => Promise<T>): Promise<T> {
    let isTold = false;
    const timer = setInterval(() => {
      this.notes.keepWhatIsWritten();
      if (!isTold) notices().warn(translate("Saving your latest changes takes long. Please keep this window open."));
      isTold = true;
    }, LONG_WRITE_MS);
    return run().finally(() => clearInterval(timer));
  }

  get isIdle(): boolean {
    return this.waiting === 0;
  }

  async whenIdle(): Promise<void> {
    while (!this.isIdle) await this.last;
  }
}
