import { failures } from "#client/runtime/needs.ts";
import type { NotesPort } from "./notes_port.ts";
import { rememberFocusOfEdit } from "./undo_focus.ts";

/**
 * Edits are on screen before they are written. Here they wait for their turn, so that each one finds the notes as the edits
 * before it have left them.
 */
export class WriteQueue {
  private last: Promise<unknown> = Promise.resolve();
  private waiting = 0;

  constructor(private readonly notes: NotesPort) {}

  /**
   * Nothing waits for a person in the body. What may take long without writing comes before. Resolves to nothing when the
   * write fails; the failure is reported.
   */
  async add<T>(name: string, body: () => Promise<T>, before?: () => Promise<unknown>): Promise<T | undefined> {
    this.waiting++;
    const withFocusOfEdit = rememberFocusOfEdit();
    const write = () => withFocusOfEdit((run) => this.notes.write(name, run), body);
    const turn = before ? this.last.then(before).then(write) : this.last.then(write);
    this.last = turn.catch(() => {});
    try {
      return await turn;
    } catch (error) {
      failures().report(error, name);
      return undefined;
    } finally {
      this.waiting--;
    }
  }

  get isIdle(): boolean {
    return this.waiting === 0;
  }

  async whenIdle(): Promise<void> {
    while (!this.isIdle) await this.last;
  }
}
