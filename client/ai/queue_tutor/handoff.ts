/** What one screen asks of the next, such as to open sources at a section of their summary. */
export interface HandoffRequest {
  sourceIds?: readonly string[];
  mode?: "summary";
  sectionId?: string;
}

export interface PendingHandoff extends HandoffRequest {
  id: string;
  createdAt: number;
}

type Handler = (message: PendingHandoff) => void;

const VALID_MS = 30_000;
const RECENT_MS = 60_000;

/** One message at a time waits here for the screen that it is meant for. */
export class Handoff {
  private pending?: PendingHandoff;
  private handler?: Handler;
  private readonly recent = new Map<string, number>();

  setPendingHandoff(request: HandoffRequest): PendingHandoff {
    this.pending = { ...request, id: crypto.randomUUID(), createdAt: performance.now() };
    return this.pending;
  }

  getPendingHandoff(): PendingHandoff | undefined {
    return this.pending && isYounger(this.pending.createdAt, VALID_MS) ? this.pending : undefined;
  }

  /** Answers whether it still counted. */
  consumePendingHandoff(id: string): boolean {
    if (this.pending?.id !== id) return false;
    const isValid = this.getPendingHandoff() !== undefined;
    this.pending = undefined;
    return isValid;
  }

  get currentHandler(): Handler | undefined {
    return this.handler;
  }

  /** Answers a function that takes it away, unless another one has come since. */
  registerHandoffHandler(handler: Handler): () => void {
    this.handler = handler;
    return () => {
      if (this.handler === handler) this.handler = undefined;
    };
  }

  markRecentHandoffId(id: string): void {
    for (const [each, markedAt] of this.recent) if (!isYounger(markedAt, RECENT_MS)) this.recent.delete(each);
    this.recent.set(id, performance.now());
  }

  isRecentHandoffId(id: string): boolean {
    return isYounger(this.recent.get(id) ?? Number.NEGATIVE_INFINITY, RECENT_MS);
  }

  forgetRecentHandoffId(id: string): void {
    this.recent.delete(id);
  }
}

const isYounger = (time: number, ageMs: number) => performance.now() - time < ageMs;

export const handoff = new Handoff();
