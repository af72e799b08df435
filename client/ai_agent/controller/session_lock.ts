import { TabSyncedReactiveVar } from "#client/storage/worker/tab_synced_reactive_var.ts";

/** Held for a whole turn, so that two windows never write into one session at once. A page that closes frees it. */
export class SessionLock {
  private free?: () => void;
  /** The browser frees a lock a little later than it is asked to. */
  private freed: Promise<unknown> = Promise.resolve();

  get isHeld(): boolean {
    return this.free !== undefined;
  }

  /** Answers whether it has it. With `waits` it comes when the other window is done. */
  async take(sessionId: string, { waits = false } = {}): Promise<boolean> {
    this.release();
    let free = () => {};
    const untilFreed = new Promise<void>((resolve) => (free = resolve));
    this.free = free;
    await this.freed;
    return new Promise((resolve, reject) => {
      this.freed = navigator.locks
        .request(`agentTurn:${sessionId}`, { ifAvailable: !waits }, (lock) => {
          if (!lock && this.free === free) this.free = undefined;
          resolve(lock !== null);
          return lock && untilFreed;
        })
        .catch(reject);
    });
  }

  release(): void {
    this.free?.();
    this.free = undefined;
  }
}

/** How many turns each session has had since the application started, in any window. */
const turnsBySession = new TabSyncedReactiveVar<Readonly<Record<string, number>>>({
  key: "agentTurns",
  defaultValue: {},
});

export const turnsSeen = (sessionId: string): number => turnsBySession.getNonReactive()[sessionId] ?? 0;

/** Lets other windows load the session anew before they go on with it. */
export function noteTurn(sessionId: string): number {
  const turns = turnsSeen(sessionId) + 1;
  turnsBySession.set({ ...turnsBySession.getNonReactive(), [sessionId]: turns });
  return turns;
}
