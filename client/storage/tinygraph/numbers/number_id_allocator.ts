import { launchFacts } from "#libs/shared/launch_facts.ts";
import type { KnowledgeBaseId } from "../../ids/knowledge_base_id.ts";
import { getTinyGraphMetadataValue, setTinyGraphMetadataValue } from "../snapshots/metadata.ts";

const BATCH = 100;
/** How far ahead numbers are noted as reserved, so that not every batch costs a write. */
const RESERVED_AHEAD = 1000;

/** Remembers up to where numbers have been given out, in case the worker that gave them dies. */
export interface ReservationMark {
  read(): Promise<string | undefined>;
  write(mark: string): Promise<void>;
}

export function storedReservationMark(owner: KnowledgeBaseId, collectionName: string): ReservationMark {
  const key = `reservedNumberIds-${collectionName}` as const;
  return {
    read: () => getTinyGraphMetadataValue(owner, key),
    write: (mark) => setTinyGraphMetadataValue(owner, key, mark),
  };
}

export const nothingToRemember: ReservationMark = { read: async () => undefined, write: async () => {} };

/** The numbers of one kind of node, as this thread knows them. */
export interface NumberPool {
  /** The first one from there on that belongs to nobody and did not since this thread started. */
  nextUnusedNumberId(from: number): number;
  readonly lastNumberId: number;
}

/**
 * Gives out the numbers of one kind of node, each once in a run of the application: other threads may still take a number
 * that was freed meanwhile for its former owner. The next run fills the gaps. A heavy worker that starts again within a run
 * goes on beyond everything that the one before knew, for its windows live on.
 */
export class NumberIdAllocator {
  private next = 1;
  private markedUpTo = 0;
  private readonly started: Promise<void>;
  private marking: Promise<void> = Promise.resolve();

  constructor(
    private readonly pool: NumberPool,
    private readonly mark: ReservationMark,
    private readonly run = launchFacts.desktopSessionId,
  ) {
    this.started = this.readMark();
    // Whoever asks for a number hears of a failure.
    this.started.catch(() => {});
  }

  async nextBatch(size = BATCH): Promise<number[]> {
    await this.started;
    const batch: number[] = [];
    while (batch.length < size) {
      const id = this.pool.nextUnusedNumberId(this.next);
      batch.push(id);
      this.next = id + 1;
    }
    await this.markUpTo(Math.max(this.next, this.pool.lastNumberId));
    return batch;
  }

  private async readMark(): Promise<void> {
    const stored = await this.mark.read();
    if (!stored) return;
    const { upTo, run } = JSON.parse(stored) as { upTo: number; run: string };
    if (run !== this.run) return;
    this.markedUpTo = upTo;
    this.next = upTo + 1;
  }

  /** Noted before the numbers leave this thread. */
  private markUpTo(id: number): Promise<void> {
    if (id <= this.markedUpTo) return this.marking;
    this.markedUpTo = id + RESERVED_AHEAD;
    const mark = JSON.stringify({ upTo: this.markedUpTo, run: this.run });
    this.marking = this.marking
      .then(() => this.mark.write(mark))
      .catch((error) => {
        this.markedUpTo = 0;
        this.marking = Promise.resolve();
        throw error;
      });
    return this.marking;
  }
}
