import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { electionValue } from "./leader_election.ts";
import { TabSyncedReactiveVar } from "./tab_synced_reactive_var.ts";

/** The place of a window's hand-over among all that one heavy worker has taken in. */
export interface WindowBatch {
  electionValue: string;
  number: number;
}

/** The heavy worker has everything in the databases that was handed over up to this one. */
export interface StoredBatch extends WindowBatch {
  /** Less is there of knowledge bases whose disk takes nothing: the number of their last one. */
  behind: Record<KnowledgeBaseId, number>;
}

export const storedWindowBatch = new TabSyncedReactiveVar<StoredBatch | undefined>({
  key: "storedWindowBatch",
  defaultValue: undefined,
  onlySetInHeavyWorker: true,
});

/** In the heavy worker: numbers the hand-overs of all windows and knows which of them are in its collections. */
export class WindowBatches {
  private latest = 0;
  private readonly unfinished = new Set<number>();

  begin(): WindowBatch {
    this.unfinished.add(++this.latest);
    return { electionValue, number: this.latest };
  }

  markProcessed(batch: WindowBatch): void {
    this.unfinished.delete(batch.number);
  }

  /** Every hand-over up to this one is in the collections. */
  get processedUpTo(): WindowBatch {
    const number = this.unfinished.size === 0 ? this.latest : Math.min(...this.unfinished) - 1;
    return { electionValue, number };
  }
}
