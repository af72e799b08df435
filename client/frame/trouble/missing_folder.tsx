/*
 * Fills the window when the folder of the current knowledge base cannot be found, and offers two
 * ways on. The user can restore the folder, whose path is shown as selectable text, and reload, or
 * start with another knowledge base known to this computer.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { RefreshIcon } from "#client/ui/icons/icons.ts";
import { reloadPage } from "../routes/reload.ts";
import { FullWindow } from "../screen/full_window.tsx";
import { beginAnewWith, knownKnowledgeBases } from "../startup/open_knowledge_base.ts";

/** The knowledge base was moved, or its disk is not connected. Nothing is written until it is back. */
export function MissingFolder({ folder }: { folder: string }): ReactElement {
  // The current one is left out, since opening it would lead to the same missing folder. If no
  // other is known, the whole block of buttons is omitted; one without a name is listed by its id.
  const others = knownKnowledgeBases().filter(({ _id }) => _id !== currentKnowledgeBaseId());
  return (
    <FullWindow title={translate("The folder of your notes is missing")}>
      <p>{translate("Connect its disk, or put the folder back to this place, and reload:")}</p>
      <p className="mt-2 select-text break-all font-medium">{folder}</p>
      <Button
        kind="primary"
        startEnhancer={RefreshIcon}
        className="mt-6"
        onClick={() => reloadPage("missingFolder", { force: true })}
      >
        {translate("Reload")}
      </Button>
      {others.length > 0 && (
        <div className="mt-8 flex flex-wrap justify-center gap-2">
          {others.map(({ _id, name = _id }) => (
            <Button key={_id} kind="quiet" size="small" onClick={() => beginAnewWith(_id)}>
              {translate("Open {{name}}", { name })}
            </Button>
          ))}
        </div>
      )}
    </FullWindow>
  );
}
