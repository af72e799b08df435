import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { RefreshIcon } from "#client/ui/icons/icons.ts";
import { reloadPage } from "../leaving/reload.ts";
import { OtherKnowledgeBases } from "./other_knowledge_bases.tsx";

/** The knowledge base was moved, or its disk is not connected. Nothing is written until it is back. */
export function MissingFolder({ folder }: { folder: string }): ReactElement {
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
      <OtherKnowledgeBases />
    </FullWindow>
  );
}
