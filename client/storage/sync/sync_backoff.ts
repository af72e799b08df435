import { sleep } from "#client/runtime/waiting/sleep.ts";
import { onlineFlag } from "./online.ts";

const LONGEST_WAIT_S = 300;

/** After failures in a row the exchange waits longer and longer. */
export class SyncBackoff {
  /** How often it has failed since the last success. */
  exponent = 0;
  private skip?: AbortController;

  /** `waitSeconds` is told before the wait begins; without a network it lasts until there is one. */
  async wait(onStart: (waitSeconds: number | undefined) => void): Promise<void> {
    const seconds = Math.min(LONGEST_WAIT_S, 2 ** this.exponent * (2 + Math.random()));
    this.exponent++;
    this.skip = new AbortController();
    if (onlineFlag.triggered) {
      onStart(seconds);
      // Skipping the pause ends it.
      await sleep(seconds * 1000, this.skip.signal).catch(() => {});
    } else {
      onStart(undefined);
      await onlineFlag.waitUntilTrue();
    }
    this.skip = undefined;
  }

  /** Ends a wait: the user has come back, or the connection has. */
  stopWaiting(): void {
    this.skip?.abort();
  }

  succeeded(): void {
    this.exponent = 0;
  }
}
