/*
 * Fills the window when the folder of the open knowledge base cannot be found, and shows the path
 * where it was expected. The person can reload once it is back, point to another folder, or turn
 * to another knowledge base. A chosen folder goes through `idOfNotes` first and then to
 * `beginAnewIn`; an error from either ends as a toast, and this screen stays.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ipcShowOpenDialog } from "#client/runtime/window/desktop_host.ts";
import { getDatabasesFolderPath } from "#client/storage/ids/knowledge_base_folder.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { RefreshIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { messageOf } from "../errors/error_kinds.ts";
import { idOfNotes } from "../knowledge_base_folders.ts";
import { reloadPage } from "../leaving/reload.ts";
import { beginAnewIn } from "../open_knowledge_base.ts";
import { OtherKnowledgeBases } from "./other_knowledge_bases.tsx";

/** The knowledge base was moved, or its disk is not connected. Nothing is written until it is back. */
export function MissingFolder({ folder }: { folder: string }): ReactElement {
  return (
    <FullWindow title={translate("The folder of your notes is missing")}>
      <p>{translate("Connect its disk, or put the folder back to this place, and reload:")}</p>
      <p className="mt-2 select-text break-all font-medium">{folder}</p>
      <div className="mt-6 flex flex-wrap justify-center gap-2">
        <Button kind="primary" startEnhancer={RefreshIcon} onClick={() => reloadPage("missingFolder", { force: true })}>
          {translate("Reload")}
        </Button>
        {/* The list of knowledge bases lies in the same place as all that have no other one. */}
        {folder !== getDatabasesFolderPath() && (
          <Button onClick={() => void chooseFolder()}>{translate("It lies elsewhere…")}</Button>
        )}
      </div>
      <OtherKnowledgeBases />
    </FullWindow>
  );
}

async function chooseFolder(): Promise<void> {
  const { filePaths } = await ipcShowOpenDialog({ title: translate("Folder"), properties: ["openDirectory"] });
  // A dialog that was cancelled gives no paths, and then nothing happens.
  if (!filePaths[0]) return;
  try {
    // Its result is not used: the call is here because it can throw. It has to come first, so that
    // a folder it rejects never reaches `beginAnewIn`.
    await idOfNotes(filePaths[0]);
    await beginAnewIn(filePaths[0]);
  } catch (error) {
    toast.error(messageOf(error));
  }
}
