/*
 * Wraps long repairs of a knowledge base in a question, a spinner and a closing toast. The work is
 * done by functions that take the owner's id, and run gives each the same frame: wait for the
 * notes, repair, wait for storage. Declining ends a repair before anything is changed, and
 * skipConfirmation leaves out the question but not the toast.
 */
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { questions } from "../card_settings/needs.ts";
import { toasts } from "../needs.ts";
import { inCards } from "../upgrades/needs.ts";
import { recomputeDerivedFields } from "../upgrades/order_and_times.ts";
import { fixCorruptedCRT } from "../upgrades/powerup_format.ts";
import { spinner } from "./needs.ts";
import { checkOrphansInBackground, sendOrphansHome, waitUntilAllNotesAreHere } from "./orphans.ts";

/** Repairs that the user starts. Each asks first, and says at the end what came of it. */

export async function checkOrphan(skipConfirmation = false, knowledgeBaseId = currentKnowledgeBaseId()): Promise<void> {
  const question = translate("Check for orphans? This will take some time.");
  if (!skipConfirmation && !(await questions().confirm(question))) return;
  const { count, placeholder } = await run(
    translate("Checking for Orphans"),
    knowledgeBaseId,
    checkOrphansInBackground,
  );
  // There is no placeholder if nothing was parked, which is also so when the orphans counted were
  // all transient ones, since those are removed.
  await placeholder?.goToZib();
  if (count > 0) toasts().warning(translate("Found {{orphans, number}} orphans", { orphans: count }));
  else toasts().success(translate("No orphans exist!"));
}

export async function recoverOrphansWhoseParentReturned(knowledgeBaseId = currentKnowledgeBaseId()): Promise<void> {
  const question = translate(
    "Move orphaned Zib back under their original parents? Only Zib still in the Orphan folder whose original parent now exists are moved.",
  );
  if (!(await questions().confirm(question))) return;
  // Zero also comes back when there is no Orphan document yet.
  const restored = await run(translate("Recovering Orphaned Zib"), knowledgeBaseId, sendOrphansHome);
  toasts().success(
    restored > 0
      ? translate("Moved {{restored, number}} orphaned Zib back to their original parents", { restored })
      : translate("No orphaned Zib could be moved back"),
  );
}

/** Works out anew all that follows from the notes: the fields by which they are looked up, and their cards. */
export async function rewireAllZibsAndCards(
  skipConfirmation = false,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<void> {
  const question = translate("Re-wire all bullets? This will take some time.");
  if (!skipConfirmation && !(await questions().confirm(question))) return;
  await run(translate("Rewiring Bullets"), knowledgeBaseId, async (owner) => {
    for (const step of [recomputeDerivedFields, inCards("checkCards"), fixCorruptedCRT]) {
      await step({ knowledgeBaseId: owner });
      // The next step builds on what this one wrote: cards are checked once the jobs of the
      // recomputed fields are done, not while they still run.
      await flushAllBackgroundJobs("rewireAllZib");
    }
  });
  toasts().success(translate("Re-wired all bullets."));
}

/**
 * Must not be called inside a write guarantee, because it first waits until all of them have
 * finished. The result is handed on only when the changes are stored, so a toast never reports
 * work that is still on its way.
 */
function run<T>(title: string, owner: string, repair: (owner: string) => Promise<T>): Promise<T> {
  return spinner().during(title, async () => {
    await waitUntilAllNotesAreHere(owner);
    const result = await repair(owner);
    await waitUntilChangesAreStored("repair");
    return result;
  });
}
