/**
 * Gives the times of last writes in the thread that owns the local store. The graph's snapshots and the consumer jobs remember
 * such a time and later ask for what was written after it. They would never hear of a write with an earlier one, be it from a
 * clock that was set back or from a window that hands its changes over late. So no write gets a time that is sealed.
 */
export class StoreClock {
  private latest = 0;
  private sealedUpTo = 0;

  /** The time itself, unless it is sealed. */
  stamp(time: number): number {
    const stamp = Math.max(time, this.sealedUpTo + 1);
    this.latest = Math.max(this.latest, stamp);
    return stamp;
  }

  /** Answers the time that divides all writes until now from those to come, which have it or a later one. */
  seal(): number {
    this.sealUpTo(this.latest);
    return this.sealedUpTo + 1;
  }

  /** For what an earlier run has stored. */
  sealUpTo(time: number): void {
    this.sealedUpTo = Math.max(this.sealedUpTo, time);
  }
}
