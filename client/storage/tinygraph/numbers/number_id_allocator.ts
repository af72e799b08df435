import { launchFacts } from "#libs/shared/launch_facts.ts";
import { getDatabaseName } from "../../ids/database_name.ts";
import type { KnowledgeBaseId } from "../../ids/knowledge_base_id.ts";
import { orUntilRefused } from "../../sqlite/refused_writes.ts";
import { TabSyncedReactiveVar } from "../../worker/tab_synced_reactive_var.ts";
import { getTinyGraphMetadataValue, setTinyGraphMetadataValue } from "../snapshots/metadata.ts";

const BATCH = 100;
/** How far ahead numbers are noted as reserved, so that not every batch costs a write. */
const RESERVED_AHEAD = 1000;

/** Remembers up to where numbers have been given out, in case the worker that gave them dies. */
export interface ReservationMark {
  read(): Promise<string | undefined>;
  write(mark: string): Promise<void>;
}

/** The latest ones, by knowledge base and collection. The next heavy worker hears of them from the windows if the disk takes none. */
const latestMarks = new TabSyncedReactiveVar<Record<string, string>>({ key: "numberIdMarks", defaultValue: {} });

export function storedReservationMark(owner: KnowledgeBaseId, collectionName: string): ReservationMark {
  const key = `reservedNumberIds-${collectionName}` as const;
  const place = `${owner} ${collectionName}`;
  return {
    async read() {
      // Nor may the first new line wait for a disk that can't be read: whoever has numbers of this run has their mark, too.
      const stored = await getTinyGraphMetadataValue(owner, key).catch(() => undefined);
      return latestMarks.getNonReactive()[place] ?? stored;
    },
    write(mark) {
      latestMarks.set({ ...latestMarks.getNonReactive(), [place]: mark });
      return orUntilRefused(getDatabaseName(owner), setTinyGraphMetadataValue(owner, key, mark));
    },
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
  private started?: Promise<void>;
  private marking: Promise<void> = Promise.resolve();

  constructor(
    private readonly pool: NumberPool,
    private readonly mark: ReservationMark,
    private readonly run = launchFacts.desktopSessionId,
  ) {}

  async nextBatch(size = BATCH): Promise<number[]> {
    // Not before: by its first request, a new worker has heard what the windows know.
    this.started ??= this.readMark();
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
