import { TabSyncedReactiveVar } from "#client/storage/worker/tab_synced_reactive_var.ts";

/** Held for a whole turn, so that two windows never write into one session at once. A page that closes frees it. */
export class SessionLock {
  private free?: () => void;

  get isHeld(): boolean {
    return this.free !== undefined;
  }

  async take(sessionId: string): Promise<boolean> {
    this.release();
    return new Promise((resolve, reject) => {
      navigator.locks
        .request(`agentTurn:${sessionId}`, { ifAvailable: true }, (lock) => {
          resolve(lock !== null);
          return lock && new Promise<void>((free) => (this.free = free));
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
