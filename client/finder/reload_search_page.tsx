/*
 * Offers a button that has the heavy worker prepare the search cache of the current knowledge base
 * again, with the progress of indexing below it. A press waits for the worker and ends in a toast
 * either way, for success or with the message of the error.
 */
import { type ReactElement, useState } from "react";
import { IndexProgress } from "#client/editor/menus/index_progress.tsx";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { toast } from "#client/ui/popups/toast.ts";

/** For somebody who misses a note in the results that is there. */
export function ReloadSearchCache(): ReactElement {
  const [isBusy, setBusy] = useState(false);
  const reload = async () => {
    // Set before the first await, so the button shows that it is loading for as long as the worker
    // call is pending.
    setBusy(true);
    try {
      await heavyWorkerFunctions.reloadSearchCache(currentKnowledgeBaseId());
      toast.success(translate("Search cache reloaded."));
    } catch (error) {
      toast.error(messageOf(error));
    } finally {
      // Runs after a failure too; otherwise the button would go on loading and offer no second
      // try.
      setBusy(false);
    }
  };
  return (
    <div className="mx-auto flex h-full max-w-[420px] flex-col justify-center">
      <EmptyState
        title={translate("Does search miss a note?")}
        action={
          <Button kind="primary" isLoading={isBusy} onClick={reload}>
            {translate("Prepare search again")}
          </Button>
        }
      >
        {translate("It can be prepared again from all of your notes. You can go on working meanwhile.")}
      </EmptyState>
      <IndexProgress className="mt-3 px-1" />
    </div>
  );
}
