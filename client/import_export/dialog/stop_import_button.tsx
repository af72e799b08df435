import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { stopImports } from "../writing/import_documents.ts";

/** For a window whose changes wait for the end of an import. */
export function StopImportButton(): ReactElement {
  const { isLoading, run } = useAsyncAction(stopIfWanted);
  return (
    <Button size="small" isLoading={isLoading} data-test="import-stop" onClick={run}>
      {translate("Stop the import")}
    </Button>
  );
}

/** Blank and Enter press "Cancel": the button may come where somebody types. */
async function stopIfWanted(): Promise<void> {
  const label = translate("Stop the import");
  const question = translate("Stop the import? Nothing of it is added then.");
  if (!(await confirmUser(question, { acceptButtonLabel: label, buttonKind: "danger" }))) return;
  // It may have ended under the question, and this would end whatever else is being stored.
  if (TabSyncedSession.importing.importing.getNonReactive()) await stopImports();
}
