/*
 * Fills the window when the databases are gone, and offers to look for them again or to begin with
 * an empty folder. Both ways reload the page once a folder is there, so the start of the program
 * decides what comes next. When a way fails, the page stays and says why in the status line,
 * through the one `answer` state that both share.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ipcMkdir, ipcReadDir } from "#client/runtime/window/desktop_host.ts";
import { databaseNamePrefix, getDatabaseName } from "#client/storage/ids/database_name.ts";
import { getDatabasesFolderPath, getKnowledgeBaseFolderPath } from "#client/storage/ids/knowledge_base_folder.ts";
import { BROWSER_OWNER } from "#client/storage/ids/knowledge_base_forms.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { RefreshIcon } from "#client/ui/icons/icons.ts";

/** Whether any database lies in the folder of all knowledge bases. */
export async function areDatabasesThere(): Promise<boolean> {
  // A folder that cannot be read counts as an empty one, so a disk that is not connected gives the
  // answer false and no error.
  const names = await ipcReadDir(getDatabasesFolderPath()).catch(() => []);
  return names.some((name) => name.startsWith(`${databaseNamePrefix}-`));
}

/** Since the last start all knowledge bases have gone. Nothing is made in their place until somebody wants that. */
export function LostNotes(): ReactElement {
  // Empty until a press has failed. Its paragraph is rendered from the start, so that a screen
  // reader notices when words appear in it.
  const [answer, setAnswer] = useState("");
  const lookAgain = async () => {
    if (await areDatabasesThere()) location.reload();
    else setAnswer(translate("It is still missing."));
  };
  const beginAnew = async () => {
    try {
      // From now on there are databases.
      await ipcMkdir(getKnowledgeBaseFolderPath(getDatabaseName(BROWSER_OWNER)), { recursive: true });
      // Reached only when the folder could be made. After a failure a reload would wipe out the
      // message that is set below.
      location.reload();
    } catch (error) {
      console.error("The folder of the notes could not be made", error);
      setAnswer(translate("The folder could not be made. Please check whether something else has its name."));
    }
  };
  return (
    <FullWindow title={translate("The folder of your notes is missing")}>
      <p>{translate("Connect its disk, or put the folder back to this place:")}</p>
      <p className="mt-2 select-text break-all font-medium">{getDatabasesFolderPath()}</p>
      <Button kind="primary" startEnhancer={RefreshIcon} className="mt-6" onClick={lookAgain}>
        {translate("Look again")}
      </Button>
      <p className="mt-2 min-h-lh" role="status">
        {answer}
      </p>
      <p className="mt-6">{translate("If your notes are gone for good, you can begin with an empty folder.")}</p>
      <Button kind="quiet" size="small" className="mt-2" onClick={beginAnew}>
        {translate("Begin with an empty folder")}
      </Button>
    </FullWindow>
  );
}
