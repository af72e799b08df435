import { getDatabaseCache } from "../documents/database_cache.ts";
import { isDatabaseStoreEnabled, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { askUntilAnswered } from "../worker/heavy_worker_client.ts";
import { waitForWorkerWrites } from "../worker/wait_for_worker_writes.ts";
import { finishConsumerJobs, runConsumersOf } from "./consumer_runner.ts";
import { ownsLocalStore } from "./storage_mode.ts";
import { waitUntilFinishedAllWriteGuarantees } from "./write_guarantee.ts";

/** Asks for a run of the consumer jobs, from anywhere. */
export function tryRunningConsumerJobs(): void {
  // A failure is not the caller's: the thread that runs them has reported it.
  const asked = ownsLocalStore ? finishConsumerJobs() : askWorkerToFinish();
  asked.catch(() => {});
}

/** Runs the consumer jobs of a knowledge base now. What they have written shows here when it resolves. */
export async function tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__(
  knowledgeBaseId: KnowledgeBaseId,
): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("consumerJobs");
  // What lives in memory only has none.
  if (!isDatabaseStoreEnabled(knowledgeBaseId)) return;
  if (ownsLocalStore) return runConsumersOf(knowledgeBaseId);
  await askUntilAnswered((worker) => worker.runConsumersOf(knowledgeBaseId));
  await waitForWorkerWrites();
}

/** Resolves when everything that was written until now has been handled. Never call it inside a write. */
export async function waitUntilFinishedAllConsumerJobs(): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("consumerJobs");
  if (ownsLocalStore) return finishConsumerJobs();
  await askWorkerToFinish();
  await waitForWorkerWrites();
}

async function askWorkerToFinish(): Promise<void> {
  const owners = [...getDatabaseCache().knowledgeBaseIdToDatabaseMap.keys()];
  await askUntilAnswered((worker) => worker.finishConsumerJobs(owners));
}
