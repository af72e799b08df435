import { SimpleFlag } from "#libs/shared/simple_flag.ts";

const REFILL_FROM = 50;
const WAIT_FROM = 100;
const KEPT = 50;
const MAX_HELD = 152;

/**
 * Numbers for new documents that this window holds in reserve, so that writing a line never waits for the heavy worker.
 * Fetching more begins when half of them are gone.
 */
export class NumberIdBatch {
  private numberIdBatch?: number[];
  /** The place of the next number to hand out. */
  private numberIdIndex = 0;
  private readonly refilling = new SimpleFlag("numberIdBatch");

  constructor(private readonly fetch: () => Promise<number[]>) {}

  /** Fetches more when it is time, and waits for them only when none may be left. */
  async ensure(): Promise<void> {
    if (this.numberIdBatch && this.numberIdIndex < REFILL_FROM) return;
    const mustWait = !this.numberIdBatch || this.numberIdIndex >= WAIT_FROM;
    const refill = this.refill();
    if (mustWait) await refill;
    // One that fails in the background is tried again with the next number.
    else refill.catch(() => {});
  }

  /** Nothing when others were faster: then `ensure` has to be waited for again. */
  take(): number | undefined {
    const numberId = this.numberIdBatch?.[this.numberIdIndex];
    if (numberId !== undefined) this.numberIdIndex++;
    return numberId;
  }

  private refill(): Promise<void> {
    // One refill at a time: those who waited for it find the work done.
    return this.refilling.withLock(async () => {
      const held = this.numberIdBatch ?? [];
      if (this.numberIdBatch && this.numberIdIndex < held.length - KEPT) return;
      const fetched = await this.fetch();
      const batch = [...held.slice(this.numberIdIndex), ...fetched];
      if (batch.length > MAX_HELD) {
        console.error("numberIdBatch too big", { held, fetched, numberIdIndex: this.numberIdIndex });
        throw new Error(`numberIdBatch too big ${batch.length}`);
      }
      this.numberIdBatch = batch;
      this.numberIdIndex = 0;
    });
  }
}
