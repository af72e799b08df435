/*
 * Offers a numbered list of remedies for a database that keeps failing, and runs them one at a
 * time. Each button goes through the same helper, which blocks the others while its step runs and
 * shows a failure as a toast. The last step depends on the knowledge base: a synced one can be
 * deleted locally and fetched again, another has only its backups. Deleting needs the name typed
 * in a popup first.
 */
import { type FormEvent, type ReactElement, useEffect, useState } from "react";
import { ipcOpenCurrentDirectoryDailyBackupsFolder, ipcRestart } from "#client/runtime/desktop_host.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { knownKnowledgeBases } from "../startup/open_knowledge_base.ts";
import {
  isCurrentKnowledgeBaseSynced,
  mayHaveUnsentChanges,
  repairLocalDatabase,
  startWithoutDatabase,
} from "./repair.ts";

const LONG_MS = 15_000;

/** What to do when the database fails again and again, the gentlest first. */
export function TroubleSteps(): ReactElement {
  const [isBusy, setBusy] = useState(false);
  // Makes the button for one step. All the buttons share isBusy, so no second step can be started
  // while one is running.
  const step = (label: string, run: () => Promise<unknown>) => (
    <Button
      disabled={isBusy}
      onClick={async () => {
        setBusy(true);
        // The rejection is caught here so that the next line is reached in any case; otherwise all
        // the steps would stay disabled after one failure.
        await run().catch((error) => void toast.error(String(error instanceof Error ? error.message : error)));
        setBusy(false);
      }}
    >
      {label}
    </Button>
  );
  // RestartHint is mounted only while a step runs, so its time starts from zero with each step.
  return (
    <section className="text-left">
      <p className="flex items-center gap-2 font-semibold zq-clr-content-primary">
        {translate("Please try these steps, one at a time.")}
        {isBusy && <Spinner />}
      </p>
      {isBusy && <RestartHint />}
      <ol className="mt-3 list-decimal space-y-3 pl-5">
        <li>{step(translate("Restart Kessaro"), ipcRestart)}</li>
        <li>{step(translate("Repair the database"), repairLocalDatabase)}</li>
        <li>
          {isCurrentKnowledgeBaseSynced()
            ? step(translate("Delete local databases"), askToDeleteLocalDatabases)
            : step(translate("Open the folder with the daily backups"), () =>
                ipcOpenCurrentDirectoryDailyBackupsFolder(getDatabaseName(currentKnowledgeBaseId())),
              )}
          {!isCurrentKnowledgeBaseSynced() && (
            <p className="mt-1.5">
              {translate(
                "Close Kessaro. Beside that folder are files whose names begin with “kessaro.db”: move all of them to another place. Then unzip the latest backup there and name it “kessaro.db”.",
              )}
            </p>
          )}
        </li>
      </ol>
    </section>
  );
}

function RestartHint(): ReactElement | null {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLong(true), LONG_MS);
    // A step that ends within the 15 seconds unmounts the hint, and the timer must go with it.
    return () => clearTimeout(timer);
  }, []);
  return isLong ? <p className="mt-1 zq-clr-content-danger">{translate("Please try restarting.")}</p> : null;
}

/**
 * Ends as soon as the popup is filled, not when the question is answered, so the steps are enabled
 * again while it is open.
 */
async function askToDeleteLocalDatabases(): Promise<void> {
  // Found out before the popup opens, because its text warns about changes that would be lost.
  const hasUnsent = await mayHaveUnsentChanges();
  // The name found here is the one that has to be typed; "Guest" stands in when the knowledge base
  // is not in the list or has no name.
  const kbName = knownKnowledgeBases().find(({ _id }) => _id === currentKnowledgeBaseId())?.name ?? "Guest";
  setPopupContent(<NameQuestion kbName={kbName} hasUnsent={hasUnsent} />, {
    title: translate("Delete local databases"),
    size: "sm",
  });
}

function NameQuestion({ kbName, hasUnsent }: { kbName: string; hasUnsent: boolean }): ReactElement {
  const [name, setName] = useState("");
  const answer = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Closed before the name is compared, so after a mismatch the user has to start again from the
    // step's button. It also makes way for the popup with the spinner.
    closePopup();
    // Case and outer spaces do not count: " my notes " is accepted for "My Notes". An empty field
    // does not match a name that has letters.
    if (name.trim().toLowerCase() !== kbName.toLowerCase()) {
      toast.error(translate("The name you entered didn't match - please try again."));
      return;
    }
    try {
      await runWithLoadingSpinnerPopup(translate("Deleting local databases"), startWithoutDatabase, 0);
    } catch (error) {
      // The step that opened this popup has long ended, so its own catch cannot report this error.
      toast.error(String(error instanceof Error ? error.message : error));
    }
  };
  return (
    <form onSubmit={answer} className="flex flex-col gap-4">
      <p className="text-ui">
        {hasUnsent
          ? translate("Your latest changes may be on this computer only. They would be missing afterwards.")
          : translate("Your notes are fetched again afterwards.")}
      </p>
      <TextField label={translate("Please type {{kbName}}", { kbName })} value={name} onChange={setName} autoFocus />
      <Button type="submit" kind="danger" className="self-end">
        {translate("Delete local databases")}
      </Button>
    </form>
  );
}
