import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** Mends the cards of the knowledge base. It goes on beside the user's work, and may take minutes. */
export async function checkCards(): Promise<void> {
  toast.info(translate("Checking all cards. You can go on working."));
  await runJob("Check Cards", "checkCardsOuter", () => heavyWorkerFunctions.checkAllCards(currentKnowledgeBaseId()));
  toast.success(translate("Done"));
}
