/*
 * Lists the steps for a database that keeps failing, from a restart to asking for support. One
 * busy flag is shared by all of the step buttons, the deleting one included, so that two steps do
 * not run at once. Which steps appear depends on whether there is a file to repair and whether the
 * backend has the notes.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenCurrentDirectoryDailyBackupsFolder, ipcRestart } from "#client/runtime/window/desktop_host.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useDelayedFlag } from "#client/ui/hooks/use_delayed_flag.ts";
import { DeleteLocalDatabasesButton } from "./delete_local_databases.tsx";
import { OtherKnowledgeBases } from "./other_knowledge_bases.tsx";
import { isCurrentKnowledgeBaseSynced, repairLocalDatabase, showFailure } from "./repair.ts";

const LONG_MS = 15_000;

/** What to do when the database fails again and again, the gentlest first. */
export function LocalDatabaseTroubleSteps({ hasFile = true }: { hasFile?: boolean }): ReactElement {
  const [isBusy, setBusy] = useState(false);
  // Wraps a step so that its button sets the busy flag, runs it, and frees the buttons again.
  const step = (label: string, run: () => Promise<unknown>) => (
    <Button
      disabled={isBusy}
      onClick={async () => {
        setBusy(true);
        // Catching here means that the flag is cleared after a failure too; otherwise the buttons
        // would stay disabled. `repairLocalDatabase` shows its own toast and answers false, so
        // such a failure is not told twice.
        await run().catch(showFailure);
        setBusy(false);
      }}
    >
      {label}
    </Button>
  );
  // Deleting the local databases is offered only when the notes can be fetched again from the
  // backend. Otherwise the daily backups take its place.
  return (
    <section className="text-start">
      <p className="flex items-center gap-2 font-semibold zq-clr-content-primary">
        {translate("Please try these steps, one at a time.")}
        {isBusy && <Spinner />}
      </p>
      {isBusy && <RestartHint />}
      <ol className="mt-3 list-decimal space-y-3 pl-5">
        <li>{step(translate("Restart Kessaro"), ipcRestart)}</li>
        {hasFile && <li>{step(translate("Repair the database"), repairLocalDatabase)}</li>}
        {isCurrentKnowledgeBaseSynced() ? (
          <li>
            <DeleteLocalDatabasesButton disable={isBusy} setDisable={setBusy} dueToError />
          </li>
        ) : (
          <li>
            {step(translate("Open the folder with the daily backups"), () =>
              ipcOpenCurrentDirectoryDailyBackupsFolder(getDatabaseName(currentKnowledgeBaseId())),
            )}
            <p className="mt-1.5 text-wrap">
              {translate(
                "Keep these words, then close Kessaro. In that folder, move all files whose names begin with “kessaro.db” to another place. Take the latest backup from “backups”, unzip it, put it where those files were and name it “kessaro.db”.",
              )}
            </p>
          </li>
        )}
        <li className="text-wrap">{translate("If the above steps don't work, please contact support.")}</li>
      </ol>
      <OtherKnowledgeBases />
    </section>
  );
}

/**
 * Rendered only while a step runs, so it leaves the page with that step and begins anew with the
 * next. The hint is for a step that has not ended after `LONG_MS`, 15 seconds; before that, the
 * spinner alone shows that something is going on.
 */
function RestartHint(): ReactElement | null {
  const isLong = useDelayedFlag(LONG_MS);
  return isLong ? <p className="mt-1 zq-clr-content-danger">{translate("Please try restarting.")}</p> : null;
}
